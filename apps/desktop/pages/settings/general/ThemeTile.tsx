/*
 * Draws one theme as a button: a swatch of its background with three sample colours, and its name,
 * ticked when active. The full name stays in the title.
 */
import type { AppTheme } from '@tovrel/shared/themes/themes.ts';
import { Check } from 'lucide-react';
import './ThemeTile.css';

/**
 * A name of 13 characters shows whole; one of 14 shows its first 13 and "...".
 */
const MAX_NAME_LENGTH = 13;

interface ThemeTileProps {
  theme: AppTheme;
  isActive: boolean;
  onClick(): void;
}

export function ThemeTile({ theme: { name, terminal }, isActive, onClick }: ThemeTileProps) {
  // Spreading splits by code point, so the cut cannot halve a surrogate pair.
  const letters = [...name];
  const [, red, green] = terminal.colors;
  return (
    <button type="button" className="theme-tile" title={name} aria-pressed={isActive} onClick={onClick}>
      <span className="theme-tile__preview" style={{ backgroundColor: terminal.background }}>
        {[terminal.foreground, red, green].map((backgroundColor, index) => (
          <span key={index} style={{ backgroundColor }} />
        ))}
      </span>
      <span className="theme-tile__name">
        <span className="truncate">
          {letters.length > MAX_NAME_LENGTH ? `${letters.slice(0, MAX_NAME_LENGTH).join('')}...` : name}
        </span>
        {isActive && <Check />}
      </span>
    </button>
  );
}
