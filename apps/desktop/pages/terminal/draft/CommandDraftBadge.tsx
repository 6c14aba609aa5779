import { useEffect, useState } from 'react';

const COMMAND_DRAFT_SPINNER_FRAMES = ['|', '/', '-', '\\'];
const SPINNER_STEP_MS = 90;

export function CommandDraftBadge({ hasFailed, children }: { hasFailed: boolean; children: string }) {
  return (
    <div className="command-draft-badge" data-tone={hasFailed ? 'danger' : 'agent'} aria-hidden>
      <span className="mono">[{hasFailed ? 'x' : <SpinnerFrame />}]</span>
      {children}
    </div>
  );
}

function SpinnerFrame() {
  const [steps, setSteps] = useState(0);
  useEffect(() => {
    const timer = setInterval(() => setSteps((count) => count + 1), SPINNER_STEP_MS);
    return () => clearInterval(timer);
  }, []);
  return COMMAND_DRAFT_SPINNER_FRAMES[steps % COMMAND_DRAFT_SPINNER_FRAMES.length];
}
