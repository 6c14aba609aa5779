/*
 * Lists the skills in the store, grouped by directory, with a switch for each skill. Whether a
 * skill is on is read from the settings by its name, while editing and deleting go by its file
 * path. Custom groups get buttons for editing and deleting; the others get one switch for the
 * whole group instead. Deleting takes two steps: the button remembers the skill, and the
 * confirmation drawn from that state calls the store. Failures to open, create, edit or delete are
 * shown through `showFailureOf`.
 */
import type { SkillInfo } from '@tovrel/shared/tools/skills.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { BookOpen, Pencil, Plus, Trash2 } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Fragment, useState } from 'react';
import { Badge } from '../../shell/kit/Badge.tsx';
import { Button } from '../../shell/kit/Button.tsx';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import { EmptyState } from '../../shell/kit/EmptyState.tsx';
import { IconButton } from '../../shell/kit/IconButton.tsx';
import { InfoTooltip } from '../../shell/kit/InfoTooltip.tsx';
import { Section } from '../../shell/kit/Section.tsx';
import { Switch } from '../../shell/kit/Switch.tsx';
import { DeleteConfirmation } from '../DeleteConfirmation.tsx';
import { ReloadButton } from '../ReloadButton.tsx';
import type { SectionProps } from '../SectionProps.ts';
import { SwitchedRow } from '../SwitchedRow.tsx';
import { showFailureOf } from '../showFailureOf.ts';
import { groupSkills, type SkillGroup } from './groupSkills.ts';
import './SkillsSection.css';

const log = logger('Settings');

/** The skills that the host has found. They are opened and deleted by path: file names recur between folders. */
export const SkillsSection = observer(function SkillsSection({ store }: SectionProps) {
  const { common, settings: t } = store.i18n.t;
  // The skill whose deletion is being confirmed; null keeps the dialog closed. The whole object is
  // held because the dialog needs both its name and its path.
  const [deleteSkillConfirm, setDeleteSkillConfirm] = useState<SkillInfo | null>(null);
  // Only an explicit false turns a skill off. A skill without an entry counts as on, and so does
  // every skill while there are no settings. Skills of the same name share one entry and switch
  // together.
  const isOn = ({ name }: SkillInfo) => store.settings?.tools.skills?.[name] !== false;

  // Waits for each skill before the next. If one rejects, the loop ends there: those before it
  // stay switched and those after it are not tried.
  const switchAll = async (skills: readonly SkillInfo[], on: boolean) => {
    for (const { name } of skills) await store.setSkillEnabled(name, on);
  };
  // Has three states. Of three skills, three on give true, one or two on give 'mixed', and none
  // gives false. `every` is also true for an empty list, but grouping makes no group without a
  // skill.
  const groupSwitch = ({ directory, skills }: SkillGroup) => (
    <Switch
      compact
      aria-label={directory}
      checked={skills.every(isOn) || (skills.some(isOn) && 'mixed')}
      onChange={(on) => log.inBackground('Switching the skills', switchAll(skills, on))}
    />
  );
  // The path is the key, since a name may occur in more than one folder.
  const skillRow = (skill: SkillInfo, isCustom: boolean) => (
    <SwitchedRow
      key={skill.filePath}
      name={skill.name}
      tag={skill.isNested && <Badge>{t.nestedSkill}</Badge>}
      detail={skill.description}
      enabled={isOn(skill)}
      onChange={(on) => store.setSkillEnabled(skill.name, on)}
    >
      {isCustom && (
        <>
          <IconButton
            icon={Pencil}
            label={common.edit}
            onClick={() => showFailureOf(store.editSkill(skill.filePath))}
          />
          <IconButton
            icon={Trash2}
            tone="danger"
            label={common.delete}
            onClick={() => setDeleteSkillConfirm(skill)}
          />
        </>
      )}
    </SwitchedRow>
  );

  return (
    <Section
      title={t.skills}
      help={t.tooltips.skills}
      actions={
        <>
          <InfoTooltip content={t.tooltips.skills} position="bottom">
            <Button size="sm" onClick={() => showFailureOf(store.openSkillsFolder())}>
              {t.openSkillsFolder}
            </Button>
          </InfoTooltip>
          <IconButton icon={Plus} label={t.addSkill} onClick={() => showFailureOf(store.createSkill())} />
          <ReloadButton label={t.reloadSkills} reload={store.reloadSkills} />
        </>
      }
    >
      {groupSkills(store.skills).map((group) => (
        <Fragment key={group.directory}>
          <Divider actions={!group.isCustom && groupSwitch(group)}>
            {group.isCustom ? (
              t.skillSections.custom
            ) : (
              <span className="skill-directory mono" title={group.directory}>
                {group.directory}
              </span>
            )}
          </Divider>
          <Card>{group.skills.map((skill) => skillRow(skill, group.isCustom))}</Card>
        </Fragment>
      ))}
      {store.skills.length === 0 && (
        <Card>
          <EmptyState icon={BookOpen}>{t.noSkills}</EmptyState>
        </Card>
      )}
      {deleteSkillConfirm && (
        <DeleteConfirmation
          store={store}
          subject={deleteSkillConfirm.name}
          message={common.confirmDeleteConfig}
          onDelete={() => showFailureOf(store.deleteSkill(deleteSkillConfirm.filePath))}
          onClose={() => setDeleteSkillConfirm(null)}
        />
      )}
    </Section>
  );
});
