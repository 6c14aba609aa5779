// The floors of the house, lowest first: a file imports from its own floor or a lower one, and never in a circle.
const BACKEND = [
  'util',
  'command-lines|security|AgentHelper/catalogue|Gateway/toolingSummary',
  'access-token|command-policy|mcp|memory|skills|settings|history|redaction',
  'terminal',
  'ssh|winrm|serial|files|monitor',
  'automation|dagu|gitops|learning|ops|audit|recording|secrets|notify|oncall',
  'sre|predictive|apm|dem|infra|etw|aperf|cloud|cost|evals|behavior|review|governance|dashboard|liveui|plugin',
  'observability',
  'AgentHelper',
  'agent|models',
  'Gateway',
  'adapters',
  'runtimes',
];
/**
 * A file counts to the first floor whose pattern matches, so `shell/kit` belongs to the lowest
 * floor here although `shell` further up matches it too.
 */
const PAGES = [
  'shell/(kit|i18n|themes|state)',
  'layout/(tree|store)',
  'stores',
  'shell|layout/frame',
  'chat|terminal|filesystem|editor|monitor|settings|connections|dashboard',
  'layout',
  'App|main|vite',
];

const never = (name, from, to, comment) => ({ name, severity: 'error', from, to, comment });

const NEW_FOLDER =
  'A new folder needs its name on a floor in .dependency-cruiser.mjs, above all that it imports.';

/** A folder inside another floor's folder counts to the lower of the two. */
function floors(root, all) {
  // The floor `util` becomes `^packages/backend/src/(util|services/(util))[/.]`. The closing
  // `[/.]` accepts the folder `util/` and the file `util.ts`, but not a folder `utility/`.
  const on = (from, to) => all.slice(from, to).map((floor) => `^${root}/(${floor}|services/(${floor}))[/.]`);
  // Both ends exclude the floors beneath them, otherwise a folder nested in a higher floor's
  // folder would be reported as that higher floor. The lowest floor has nothing to exclude, so
  // `pathNot` is left out there.
  const upward = (floor) =>
    never(
      'upward',
      { path: on(floor, floor + 1), ...(floor > 0 && { pathNot: on(0, floor) }) },
      { path: on(floor + 1), pathNot: on(0, floor + 1) },
    );
  // The top floor has nothing above it and gets no rule: `slice(1)` shortens the list by one, and
  // the index still counts from 0, so seven floors give rules for 0 to 5.
  return [
    never('on-no-floor', { path: `^${root}/`, pathNot: on(0) }, {}, NEW_FOLDER),
    ...all.slice(1).map((_, floor) => upward(floor)),
  ];
}

/**
 * The Vite configuration lies among the pages but runs in Node, so it may import what browser code
 * may not.
 */
const inBrowser = { path: '^(packages/shared|apps/desktop/(pages|bridge))/', pathNot: 'vite\\.config' };

export default {
  forbidden: [
    never('circle', {}, { circular: true }),
    ...floors('packages/backend/src', BACKEND),
    ...floors('apps/desktop/pages', PAGES),
    never('package-imports-app', { path: '^packages/' }, { path: '^apps/' }),
    never(
      'product-imports-testing',
      { pathNot: '^(packages/testing|apps/desktop/tests)/' },
      { path: '^packages/testing/' },
    ),
    never('browser-imports-host', inBrowser, { path: '^(packages/backend|apps/desktop/host)/' }),
    never('browser-imports-node', inBrowser, { dependencyTypes: ['core'] }),
  ],
  options: {
    tsPreCompilationDeps: true,
    exclude: '\\.test\\.ts$|^apps/desktop/dist/',
    doNotFollow: 'node_modules',
    enhancedResolveOptions: { exportsFields: ['exports'], conditionNames: ['import', 'node', 'default'] },
  },
};
