/** Options that say where or how a command is carried out, and that a model writes in front of it as often as behind. */
const FRONT_OPTIONS = new Map([
  ['aws', /^--(output|profile|region)(=.*)?$/s],
  ['git', /^(-C|--no-pager)$/],
  ['helm', /^(-n|--(kube-context|namespace)(=.*)?)$/s],
  ['kubectl', /^(-n|--(context|namespace)(=.*)?)$/s],
  ['systemctl', /^(-l|--(full|no-legend|no-pager|plain))$/],
]);
/** Behind these stands no value of theirs. */
const STANDS_ALONE = /^--(full|no-|plain)|^-l$|=/;

/** The command with such options at its end, where a rule for `kubectl get *` covers them anyway. */
export function optionsLast(words: readonly string[]): string[] {
  const [name = '', ...rest] = words;
  const isMovable = FRONT_OPTIONS.get(name);
  let end = 0;
  while (isMovable?.test(rest[end] ?? '')) end += STANDS_ALONE.test(rest[end]!) ? 1 : 2;
  return [name, ...rest.slice(end), ...rest.slice(0, end)];
}
