/*
 * Draws an edit to a file as a banner that starts closed, with its counted additions and removals
 * in the header and the diff's lines in the body.
 */
import { FileText } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useMemo } from 'react';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Banner, type MessageBannerProps } from './Banner.tsx';
import { parseDiff } from './parseDiff.ts';

export const FileEditBanner = observer(function FileEditBanner({ msg, ...flag }: MessageBannerProps) {
  const { edits } = useTexts().chat.banners;
  const { action = 'edited', filePath, tabName, diff, output } = msg.metadata ?? {};
  // The whole diff is parsed again only when its string changes, not when the banner opens or
  // closes.
  const { lines, added, removed } = useMemo(() => parseDiff(diff), [diff]);
  const counts = (
    <span className="chat-banner__info">
      <span data-diff="add">+{added}</span> <span data-diff="del">-{removed}</span>
    </span>
  );
  // An empty diff yields no lines, so the body then shows the output, or the message's content
  // where that is empty too.
  return (
    <Banner
      {...flag}
      kind="edit"
      defaultExpanded={false}
      tone={action === 'error' ? 'danger' : 'neutral'}
      icon={<FileText />}
      label={edits[action].toUpperCase()}
      target={filePath}
      tabName={tabName}
      aside={counts}
    >
      {lines.length === 0 && <pre>{output || msg.content}</pre>}
      {lines.map(({ kind, text }, index) => (
        <pre key={index} data-diff={kind}>
          {text}
        </pre>
      ))}
    </Banner>
  );
});
