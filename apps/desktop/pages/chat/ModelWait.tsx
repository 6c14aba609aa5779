import { observer } from 'mobx-react-lite';
import { useEffect, useState } from 'react';
import { useTexts } from '../shell/i18n/useTexts.ts';
import type { UiChatSession } from '../stores/chat/UiChatSession.ts';

/** After so long somebody begins to wonder whether anything still happens. */
const QUIET_SECONDS = 3;

/** Says for how long there has been no word from the model, which may think for minutes before each of them. */
export const ModelWait = observer(function ModelWait({ session }: { session: UiChatSession }) {
  return session.waitsForModel && <Wait session={session} />;
});

function Wait({ session }: { session: UiChatSession }) {
  const { waitingForModel } = useTexts().chat;
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const count = () => setSeconds(Math.floor(session.measureSilenceMs() / 1000));
    count();
    const clock = setInterval(count, 1000);
    return () => clearInterval(clock);
  }, [session]);
  return (
    seconds >= QUIET_SECONDS && <span className="chat-model-wait truncate">{waitingForModel(seconds)}</span>
  );
}
