/*
 * Lists the models with their badges and shows a card for each profile. Two pieces of local state
 * decide which dialog is open: one for the model editor, one for the confirmation that comes
 * before any deletion. The lists themselves come from the store, so a change made in a dialog or a
 * card shows here once the store holds it. A profile refers to models by id, which is why the
 * cards receive the model list too.
 */
import { logger } from '@tovrel/shared/util/logger.ts';
import { Box, Plus, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useState } from 'react';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { ListRow } from '../../shell/kit/ListRow.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { DeleteConfirmation } from '../DeleteConfirmation.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { failureOf, ModelBadges } from './ModelBadges.tsx';
import { ModelEditor } from './ModelEditor.tsx';
import { ProfileCard } from './ProfileCard.tsx';
import './models.css';

const log = logger('Settings');

/** Where one step alone leads on, the keyboard stands on it. */
const takeFocus = (step: HTMLButtonElement | null) => step?.focus();

/** The model endpoints, and the profiles that give each of them a role. */
export const ModelsSection = observer(function ModelsSection({ store }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // Without settings both lists are empty, so the page shows the same invitation to add a model as
  // it does for an empty list.
  const { items = [], profiles = [], activeProfileId } = store.settings?.models ?? {};
  // Null means closed. An object without a `modelId` means open for a new model, which is why the
  // id is wrapped and not stored bare.
  const [editor, setEditor] = useState<{ modelId?: string } | null>(null);
  // Holds its own copy of the name, so the question can still be shown if the entry leaves the
  // list. `kind` selects both the message and the store method.
  const [deleteConfirm, setDeleteConfirm] = useState<{
    kind: 'model' | 'profile';
    id: string;
    name: string;
  } | null>(null);

  const openModelEditor = (modelId?: string) => setEditor({ modelId });
  // The profile is handed to the store before its id is made the active one, so that the id has an
  // entry to refer to. With no models yet, the global model starts as an empty string.
  const addProfile = () => {
    const id = `profile-${Date.now()}`;
    store.saveProfile({ id, name: t.newProfile, globalModelId: items[0]?.id ?? '' });
    store.setActiveProfile(id);
  };

  // `failureOf` gives an empty string for a failed probe without a recorded error, and `||` then
  // falls back to the model id where `??` would leave the detail blank. `takeFocus` is defined
  // outside the component so that the ref stays the same function; an inline one would take the
  // focus again on each render. With models but no profile, the button for a new profile becomes
  // the primary one.
  return (
    <>
      <Section
        title={t.baseModels}
        help={t.tooltips.modelAdd}
        actions={<IconButton icon={Plus} label={common.add} onClick={() => openModelEditor()} />}
      >
        <Card>
          {items.map((item) => (
            <ListRow
              key={item.id}
              icon={Box}
              label={item.name}
              detail={failureOf(item) || item.model}
              onClick={() => openModelEditor(item.id)}
              trailing={<ModelBadges item={item} labels={t.modelBadges} />}
              actions={
                <IconButton
                  icon={Trash2}
                  label={common.delete}
                  onClick={() => setDeleteConfirm({ ...item, kind: 'model' })}
                />
              }
            />
          ))}
          {items.length === 0 && (
            <EmptyState
              icon={Box}
              action={
                <Button ref={takeFocus} variant="primary" icon={Plus} onClick={() => openModelEditor()}>
                  {t.addModel}
                </Button>
              }
            >
              {t.noModels}
            </EmptyState>
          )}
        </Card>
      </Section>
      <Section title={t.profiles} help={t.tooltips.modelProfile}>
        {profiles.map((profile) => (
          <ProfileCard
            key={profile.id}
            store={store}
            profile={profile}
            models={items}
            isActive={profile.id === activeProfileId}
            isOnly={profiles.length === 1}
            onDelete={() => setDeleteConfirm({ ...profile, kind: 'profile' })}
          />
        ))}
        {items.length > 0 && profiles.length === 0 && <p className="kit-empty__text">{t.profileNeeded}</p>}
        <Button
          variant={items.length > 0 && profiles.length === 0 ? 'primary' : 'outline'}
          icon={Plus}
          onClick={addProfile}
        >
          {t.newProfile}
        </Button>
      </Section>
      {editor && <ModelEditor store={store} modelId={editor.modelId} onClose={() => setEditor(null)} />}
      {deleteConfirm && (
        <DeleteConfirmation
          store={store}
          subject={deleteConfirm.name}
          message={deleteConfirm.kind === 'model' ? common.confirmDeleteModel : common.confirmDeleteProfile}
          onDelete={() => {
            // The method is taken off the store and called without it, so both must work without
            // `this` being supplied by the call.
            const remove = deleteConfirm.kind === 'model' ? store.deleteModel : store.deleteProfile;
            log.inBackground(`Deleting the ${deleteConfirm.kind}`, remove(deleteConfirm.id));
          }}
          onClose={() => setDeleteConfirm(null)}
        />
      )}
    </>
  );
});
