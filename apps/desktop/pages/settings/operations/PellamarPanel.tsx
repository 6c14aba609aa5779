import { observer } from 'mobx-react-lite';
import { Card } from '../../shell/kit/Card.tsx';
import { Divider } from '../../shell/kit/Divider.tsx';
import type { AppStore } from '../../stores/AppStore.ts';
import { BlockSection, fieldsOf } from './blockForm.tsx';
import { limitOfPlugin } from './limitOfPlugin.ts';
import { useBlockDraft } from './useBlockDraft.ts';

const DEFAULT_SERVER = 'http://localhost:6767';
const TOOLS = ['health', 'run', 'status', 'approve', 'list', 'stop'];

export const PellamarPanel = observer(function PellamarPanel({ store }: { store: AppStore }) {
  const block = useBlockDraft(
    store,
    ({ pellamar }) => pellamar,
    (stored) => ({ serverUrl: '', authSecretRef: '', enabled: true, ...stored }),
    ({ serverUrl, authSecretRef, enabled }, opened) =>
      store.savePellamarSettings(
        { serverUrl: serverUrl.trim(), authSecretRef: authSecretRef.trim(), enabled },
        opened,
      ),
  );
  const { text, check } = fieldsOf(block.draft, block.change);
  const description = (
    <>
      Connect Tovrel to a Pellamar server (a durable workflow-orchestration server) for durable,
      crash-resilient agent execution (runs resume from the last completed step), plan-execute determinism and
      enterprise event triggers from message queues. Start the server with <code>pellamar server start</code>.
      Its default address is <code>{DEFAULT_SERVER}</code>. Auth is optional and stored only as a vault{' '}
      <code>secretRef</code>.
    </>
  );
  return (
    <BlockSection
      title={store.i18n.t.settings.pellamar}
      description={description}
      limits={limitOfPlugin(store, 'pellamar')}
      block={block}
    >
      <Divider>Bridge</Divider>
      <Card padded>
        <div className="draft-line">
          {text('serverUrl', DEFAULT_SERVER, { label: 'Server URL' })}
          {check('enabled', 'enabled')}
        </div>
        <div className="draft-line">{text('authSecretRef', 'authSecretRef (vault key — optional)')}</div>
        <p className="block-form__note">
          vault key holding <code>PELLAMAR_AUTH_KEY</code> + <code>PELLAMAR_AUTH_SECRET</code> (only if the
          server has standalone auth on)
        </p>
      </Card>
      <Divider>What you get</Divider>
      <p className="block-form__note">
        Once configured, the agent gains 6 tools —{' '}
        {TOOLS.map((tool, place) => (
          <span key={tool}>
            {place > 0 && ', '}
            <code>pellamar_{tool}</code>
          </span>
        ))}{' '}
        — a failed-execution trigger, and an executions dashboard panel. Ask the agent to "run X as a durable
        agent on Pellamar" and it will survive restarts and resume from the last step.
      </p>
    </BlockSection>
  );
});
