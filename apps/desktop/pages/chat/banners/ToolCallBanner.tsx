/*
 * Draws a call to a tool as a banner with the message's content as the command line and the output
 * so far below it.
 */
import { SquareTerminal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { useTexts } from '../../shell/i18n/useTexts.ts';
import { Banner, CommandLine, type MessageBannerProps } from './Banner.tsx';
import { Output } from './Output.tsx';

export const ToolCallBanner = observer(function ToolCallBanner({ msg, ...flag }: MessageBannerProps) {
  const { toolCall } = useTexts().chat.banners;
  // A call without a tool name uses the label as its target.
  return (
    <Banner
      {...flag}
      kind="tool"
      icon={<SquareTerminal />}
      label={toolCall}
      target={msg.metadata?.toolName || toolCall}
      tabName={msg.metadata?.tabName}
    >
      <CommandLine>{msg.content}</CommandLine>
      <Output msg={msg} />
    </Banner>
  );
});
