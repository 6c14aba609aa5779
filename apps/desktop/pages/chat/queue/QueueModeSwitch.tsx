/*
 * Shows a toggle button whose label, pressed state and tone follow enabled; it holds no state, so
 * the caller has to flip enabled when onToggle is called.
 */
import { Layers } from 'lucide-react';
import { IconButton } from '../../shell/kit/IconButton.tsx';

interface QueueModeSwitchProps {
  enabled: boolean;
  disabled: boolean;
  labelOn: string;
  labelOff: string;
  onToggle(): void;
}

export function QueueModeSwitch({ enabled, disabled, labelOn, labelOff, onToggle }: QueueModeSwitchProps) {
  return (
    <IconButton
      icon={Layers}
      label={enabled ? labelOn : labelOff}
      pressed={enabled}
      tone={enabled ? 'accent' : undefined}
      disabled={disabled}
      onClick={onToggle}
    />
  );
}
