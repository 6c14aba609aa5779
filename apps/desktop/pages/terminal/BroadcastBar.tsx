import { Radio } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Button } from '../shell/kit/Button.tsx';
import { broadcastStore } from '../shell/state/broadcastStore.ts';
import type { AppStore } from '../stores/AppStore.ts';
import './BroadcastBar.css';

interface BroadcastProps {
  store: AppStore;
  terminalId: string;
}

/** Names the other terminals that get what is typed into this one, and those that do not, however well they are hidden. */
export const BroadcastBar = observer(function BroadcastBar({ store, terminalId }: BroadcastProps) {
  const { t, locale } = store.i18n;
  const texts = t.terminal;
  const targets = broadcastStore
    .targetsOf(terminalId)
    .map((id) => store.getTerminalTab(id))
    .filter((tab) => tab !== null);
  if (targets.length === 0) return null;
  const name = (isMissed: boolean, textOf: (names: string) => string) => {
    const tabs = targets.filter(({ id }) => broadcastStore.missedIds.includes(id) === isMissed);
    if (tabs.length === 0) return null;
    const text = textOf(new Intl.ListFormat(locale).format(tabs.map(({ title }) => title)));
    return (
      <span className="truncate" data-tone={isMissed ? 'danger' : 'warning'} title={text}>
        {text}
      </span>
    );
  };
  return (
    <div role="status" className="broadcast-bar" data-tone="warning">
      <Radio />
      {name(false, texts.broadcastTo)}
      {name(true, texts.broadcastMissed)}
      <Button variant="link" size="sm" onClick={() => broadcastStore.setEnabled(false)}>
        {texts.broadcastStop}
      </Button>
    </div>
  );
});

/** The mark of a tab that gets what is typed into others. */
export const BroadcastMark = observer(function BroadcastMark({ store, terminalId }: BroadcastProps) {
  const text = store.i18n.t.terminal.broadcastMember;
  if (!broadcastStore.activeMemberIds.includes(terminalId)) return null;
  return (
    <span role="img" className="broadcast-mark" data-tone="warning" aria-label={text} title={text}>
      <Radio />
    </span>
  );
});
