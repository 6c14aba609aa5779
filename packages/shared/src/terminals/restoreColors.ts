/** Gives back every colour that a program has set, which a reset of the terminal does not. */
export const RESTORE_COLORS = '\x1b]104\x07\x1b]110\x07\x1b]111\x07\x1b]112\x07';
