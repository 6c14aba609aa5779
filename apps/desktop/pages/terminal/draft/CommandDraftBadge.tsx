import { useEffect, useState } from 'react';
import { followBeat } from '../../shell/kit/showLife.ts';

const COMMAND_DRAFT_SPINNER_FRAMES = ['|', '/', '-', '\\'];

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
  useEffect(() => followBeat(setSteps, 1), []);
  return COMMAND_DRAFT_SPINNER_FRAMES[steps % COMMAND_DRAFT_SPINNER_FRAMES.length];
}
