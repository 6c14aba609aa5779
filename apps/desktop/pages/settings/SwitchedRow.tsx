import { type ReactNode, useState } from 'react';
import { ListRow } from '../shell/kit/ListRow.tsx';
import { StatusDot } from '../shell/kit/StatusDot.tsx';
import { Switch } from '../shell/kit/Switch.tsx';
import type { Tone } from '../shell/kit/Tone.ts';
import './SwitchedRow.css';

interface SwitchedRowProps {
  name: string;
  /** Stands after the name. */
  tag?: ReactNode;
  detail: string;
  enabled: boolean;
  /** The dot while the row is on, where that is not simply "ready". */
  state?: { tone: Tone; label: string };
  /** Without it the row has no switch. */
  onChange?(enabled: boolean): Promise<unknown>;
  /** Buttons after the switch. */
  children?: ReactNode;
}

/** A tool, a server or a skill, and whether the agent has it. The switch moves when the host has answered. */
export function SwitchedRow({ name, tag, detail, enabled, state, onChange, children }: SwitchedRowProps) {
  const [isSwitching, setSwitching] = useState(false);
  const change = async (on: boolean) => {
    if (!onChange || isSwitching) return;
    setSwitching(true);
    // The store has told the user why it failed.
    await onChange(on).catch(() => {});
    setSwitching(false);
  };
  const tagged = (
    <span className="switched-row__name">
      <span className="truncate" title={name}>
        {name}
      </span>
      {tag}
    </span>
  );
  return (
    <ListRow
      className="switched-row"
      role="group"
      aria-label={name}
      label={tagged}
      detail={detail}
      trailing={
        <>
          {isSwitching ? (
            <StatusDot tone="accent" />
          ) : enabled ? (
            <StatusDot tone="success" {...state} />
          ) : (
            <StatusDot hollow />
          )}
          {onChange && (
            <Switch aria-label={name} aria-busy={isSwitching} checked={enabled} onChange={change} />
          )}
          {children}
        </>
      }
    />
  );
}
