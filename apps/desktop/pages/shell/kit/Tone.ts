/** What a colour means. Set as `data-tone`, it gives an element `--tone-text`, `--tone-tint` and `--tone-solid`. */
export type Tone = 'neutral' | 'accent' | 'agent' | 'success' | 'warning' | 'danger';
