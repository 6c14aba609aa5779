import { SquareTerminal } from 'lucide-react';
import { observer } from 'mobx-react-lite';
import { Banner, CommandLine, type MessageBannerProps } from './Banner.tsx';
import { Output } from './Output.tsx';

export const ToolCallBanner = observer(function ToolCallBanner({ msg, ...flag }: MessageBannerProps) {
  return (
    <Banner
      {...flag}
      kind="tool"
      icon={<SquareTerminal />}
      label="Tool Call"
      target={msg.metadata?.toolName || 'Tool Call'}
      tabName={msg.metadata?.tabName}
    >
      <CommandLine>{msg.content}</CommandLine>
      <Output msg={msg} />
    </Banner>
  );
});
