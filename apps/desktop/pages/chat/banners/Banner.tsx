/*
 * Provides the common frame of the message banners: a header with icon, label and target that
 * toggles a body, and small parts for the chevron and the command line. The specific banners
 * supply the content and the look, and pass the expansion props through unchanged. A collapsed
 * body is unmounted, so components in it lose their local state when it closes.
 */
import type { UiMessage } from '@tovrel/shared/chat/chatView.ts';
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import type { Tone } from '../../shell/kit/Tone.ts';
import { useBannerSelection } from './useBannerSelection.ts';
import { useControllableBoolean } from './useControllableBoolean.ts';
import './banners.css';

export interface Expandable {
  /**
   * Optional, so that an owner can hold the state outside the banner, where it outlives an
   * unmount.
   */
  expanded?: boolean;
  onExpandedChange?(expanded: boolean): void;
}

export interface MessageBannerProps extends Expandable {
  msg: UiMessage;
}

interface BannerProps extends Expandable {
  kind: 'command' | 'tool' | 'edit' | 'ask';
  /** The outcome, which the icon shows. */
  tone?: Tone;
  icon: ReactNode;
  label: string;
  target?: string;
  /** The machine that it is about. */
  tabName?: string;
  /** Between the target and the chevron. */
  aside?: ReactNode;
  /**
   * Used when the owner gives no `expanded`; if this is missing as well, the banner starts open.
   */
  defaultExpanded?: boolean;
  children: ReactNode;
}

/** A header line that opens and closes the body under it. */
export function Banner({
  kind,
  tone = 'neutral',
  icon,
  label,
  target,
  tabName,
  aside,
  children,
  ...flag
}: BannerProps) {
  const [expanded, setExpanded] = useControllableBoolean(
    flag.expanded,
    flag.defaultExpanded ?? true,
    flag.onExpandedChange,
  );
  const texts = useTexts().chat.banners;
  // Stays empty without a `tabName`. The title below filters out missing parts, so a banner with
  // the target 'Command' and no machine gets just 'Command', with no stray space.
  const where = tabName && texts.on(tabName);
  return (
    <div
      // A screen reader reads a question out when it appears.
      role={kind === 'ask' ? 'alert' : undefined}
      className="chat-banner"
      data-banner={kind}
      data-tone={tone}
      {...useBannerSelection()}
    >
      <div className="chat-banner__header">
        <button
          type="button"
          className="chat-banner__toggle"
          aria-expanded={expanded}
          title={[target, where].filter(Boolean).join(' ')}
          onClick={() => setExpanded(!expanded)}
        >
          {icon}
          <span className="chat-banner__label caps-label">{label}</span>
          {target && <span className="truncate">{target}</span>}{' '}
          {where && <span className="chat-banner__where truncate">{where}</span>}
        </button>
        {aside}
        <Chevron expanded={expanded} />
      </div>
      {expanded && <div className="chat-banner__body">{children}</div>}
    </div>
  );
}

export function Chevron({ expanded }: { expanded: boolean }) {
  // React writes `data-expanded="false"` for a false value, and a style rule that only asks for
  // the attribute would still match. Undefined leaves the attribute out.
  return <ChevronRight className="chat-chevron" data-expanded={expanded || undefined} />;
}

/**
 * The `pre` keeps the line breaks and runs of spaces of the command as they are. The prompt sign
 * has its own element and is not part of the children.
 */
export function CommandLine({ children }: { children: ReactNode }) {
  return (
    <pre className="chat-banner__command">
      <span className="chat-banner__prompt">$ </span>
      {children}
    </pre>
  );
}
