/** "Mod" is Command on macOS and Control elsewhere. */
export const DEFAULT_COMMAND_DRAFT_SHORTCUT = 'Mod+O';
