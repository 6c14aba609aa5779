/** What a known failure teaches. */
export interface Lesson {
  /** The name of the extractor that recognised the failure. */
  extractor: string;
  /** Names the failure for good: one lesson is kept for each. */
  fingerprint: string;
  /**
   * The memory section shows it in bold above the body, while the prompt block leaves it out and
   * names a lesson by its fingerprint.
   */
  title: string;
  /**
   * Explains the cause. It reaches the memory section but not the prompt block, so `neverDo` and
   * `instead` have to make sense without it.
   */
  body: string;
  /**
   * Printed right after "NEVER:" in both the memory section and the prompt block, so it is worded
   * as a complete prohibition.
   */
  neverDo: string;
  instead: string;
  /**
   * A list here, but one comma-joined string in `StoredLesson`, so a tag that contained a comma
   * could not be told from two tags.
   */
  tags: readonly string[];
}

/**
 * What `extractLessons` needs of a recogniser: one text in, at most one lesson out. It knows
 * nothing of rules or variants, so an extractor of another kind could join the list without a
 * change there.
 */
export interface LessonExtractor {
  name: string;
  /**
   * Undefined means that the text does not show this failure; `extractLessons` turns that into no
   * entry.
   */
  match(text: string): Lesson | undefined;
}

/**
 * The part of a lesson that may differ from variant to variant. Fingerprint, title and tags stay
 * with the rule, so whichever variant fits, the result counts as the same lesson: a memory that
 * holds the short advice of `cli-dropped-bearer` will not take its long one as well.
 */
type Advice = Pick<Lesson, 'body' | 'neverDo' | 'instead'>;

/**
 * One row describes one failure. Its variants are alternatives in order of preference, so a more
 * telling variant has to stand before a more general one, or it would lose every text that fits
 * both.
 */
interface FailureRule extends Pick<Lesson, 'fingerprint' | 'title' | 'tags'> {
  name: string;
  /** The first that fits gives the advice. */
  variants: readonly (Advice & {
    /** Groups of patterns; the variant fits a text in which every pattern of one group is found. */
    signs: readonly (readonly RegExp[])[];
  })[];
}

/**
 * Shared by two rules, so a text that fits `soap-guess-loop` also yields `psrp-invalid-selectors`.
 * Like the other patterns here it has no `g` flag: with one, `test` would remember its last
 * position and the same text could match on one call and fail on the next.
 */
const INVALID_SELECTORS = /invalidselectors/i;
/**
 * The word boundaries apply to the number alone: "401" counts and "4010" does not, while
 * "unauthorized" is found even inside a longer word.
 */
const UNAUTHORIZED = /\b401\b|unauthorized/i;

/**
 * Rules are tried independently, so one text may fit several, and their order here is the order of
 * the lessons returned. A changed fingerprint makes a new lesson, since memories that hold the old
 * one no longer match it. Patterns should be narrow enough to spare neighbouring text: for
 * "NetUseAdd returned 640", `64(?!\w)` fails because a 0 follows, and neither "0x40" nor "ipc$" is
 * there, so the rule stays silent.
 */
const RULES: readonly FailureRule[] = [
  {
    name: 'psrp-invalid-selectors',
    fingerprint: 'psrp.invalid-selectors.dest-and-init',
    tags: ['psrp', 'winrm'],
    title: 'PSRP Receive after Create returns w:InvalidSelectors',
    variants: [
      {
        signs: [[INVALID_SELECTORS]],
        body: 'Windows accepts Create (ShellId returned) then fails runspace init silently. The SOAP envelope is usually fine — the bug is inside the base64 creationXml PSRP fragments.',
        neverDo:
          'Do not tweak SOAP headers / xmlns prefixes / SessionId / OptionSet / keep-alive to "fix" InvalidSelectors after a successful Create.',
        instead:
          'Decode creationXml: every client-to-server PSRP message Destination byte is 2 (server). INIT_RUNSPACEPOOL must send full PSThreadOptions/ApartmentState/HostInfo objects, not Nil. Byte-compare against a pypsrp 0.9.1 capture.',
      },
    ],
  },
  {
    name: 'netuseadd-64',
    fingerprint: 'ad.join.netuseadd-64-use-djoin',
    tags: ['ad', 'smb', 'join'],
    title: 'Domain join fails at NetUseAdd \\\\DC\\IPC$ (error 64 / 0x40)',
    variants: [
      {
        signs: [
          [/netuseadd/i, /64(?!\w)|0x40|ipc\$/i],
          [/network name is no longer available/i, /add-computer|netlogon|ipc\$|domain join/i],
          [/error_netname_deleted/i],
        ],
        body: 'DNS, LDAP 389, Kerberos 88 and TCP 445 can all succeed while SMB IPC$/NETLOGON still fails from a workgroup host. Retrying Add-Computer will not fix it.',
        neverDo:
          'Do not retry Add-Computer after NetUseAdd 64 / "network name is no longer available". Do not keep flipping SMB signing as the next fix.',
        instead:
          'Use offline domain join: djoin /provision on the DC, copy the blob without SMB, djoin /requestODJ /localos on the member, reboot. Confirm with Get-ADComputer after.',
      },
    ],
  },
  {
    name: 'cli-dropped-bearer',
    fingerprint: 'tovrel-cli.native-ws.dropped-authorization',
    tags: ['cli', 'gateway'],
    title: 'tovrel-cli remote gateway closes with missing access token',
    variants: [
      {
        signs: [[/missing access token/i]],
        body: 'On Node.js >= 21 the CLI used native WebSocket without the options object, so Authorization Bearer was never sent. Localhost (token-exempt) still worked, which looks like a server bug.',
        neverDo:
          'Do not debug the remote daemon first when localhost ping works and remote ping dies with Connection closed before response.',
        instead:
          'Send the token both as ?access_token= (query param) AND as the Authorization header on native WebSocket / ws.',
      },
      {
        signs: [[/connection closed before response/i, /token|gateway|tovrel-cli|websocket/i]],
        body: 'On Node.js >= 21 the CLI used native WebSocket without the options object, so Authorization Bearer was never sent.',
        neverDo:
          'Do not debug the remote daemon first when localhost ping works and remote ping dies with Connection closed before response.',
        instead: 'Send the token both as ?access_token= AND as the Authorization header.',
      },
    ],
  },
  {
    name: 'duplicate-tools',
    fingerprint: 'agent.duplicate-tool-definitions',
    tags: ['agent', 'tools'],
    title: 'Provider HTTP 400: duplicate tool definitions',
    variants: [
      {
        signs: [[/duplicate tool/i]],
        body: 'Plugin tool schemas were appended twice (session cache + bind-time). Strict providers (Grok, Fable) reject the request.',
        neverDo: 'Do not append plugin tools both at session-bind cache time and again at bindTools() time.',
        instead:
          'Keep plugin schemas only at bind-time (freshest) and run dedupeToolsByName() on every bindTools() call.',
      },
    ],
  },
  {
    name: 'npm-eacces-root-cache',
    fingerprint: 'npm.eacces.root-owned-cache',
    tags: ['npm'],
    title: 'npm install -g fails with EACCES on a root-owned cache',
    variants: [
      {
        signs: [[/eacces/i, /root-owned|cache folder|npm/i]],
        body: 'A past sudo npm left root-owned files in ~/.npm-cache. Retrying with sudo is the wrong fix in an agent context.',
        neverDo: 'Do not sudo npm install to fix EACCES when the cache is root-owned.',
        instead:
          'Retry once with npm install -g <pkg> --cache /tmp/npm-fresh (or the lifecycle script npmInstallG path).',
      },
    ],
  },
  {
    name: 'psrp-basic-401-after-dc',
    fingerprint: 'ad.dc.basic-401-use-negotiate',
    tags: ['ad', 'psrp', 'auth'],
    title: 'PSRP/WinRM Basic 401 after promoting a DC',
    variants: [
      {
        signs: [
          [
            UNAUTHORIZED,
            /psrp|winrm|basic/i,
            /domain.?controller|addsforest|dcpromo|promoted|after promotion|corp\.example\.com/is,
          ],
          [UNAUTHORIZED, /basic/i, /psrp|winrm/i],
        ],
        body: 'After Install-ADDSForest the machine is a DC. Basic auth to the same Administrator password often 401s; Negotiate/NTLMv2 with CORP\\Administrator still works.',
        neverDo: 'Do not keep using auth:basic against a box you just promoted to a DC.',
        instead:
          'Switch the saved connection to transport:psrp auth:negotiate domain:CORP username:Administrator (as corp-dc).',
      },
    ],
  },
  {
    name: 'winrm-dollar-mangle',
    fingerprint: 'winrm.cmd-wrapping.dollar-mangle',
    tags: ['winrm'],
    title: 'WinRM cmd wrapping eats $variables in PowerShell',
    variants: [
      {
        signs: [[/was unexpected at this time/i]],
        body: 'HTTP WinRM tabs often wrap through cmd.exe, so $env:FOO is expanded/eaten before PowerShell sees it.',
        neverDo:
          'Do not send $env: / $foo on an HTTP WinRM tab and treat empty output as "the box has no env".',
        instead:
          'Use PSRP (script in the message body) or Write-Output ((Get-CimInstance ...)) forms that avoid $.',
      },
      {
        signs: [[/\$env:COMPUTERNAME/, /empty|undefined|mangle/i]],
        body: 'HTTP WinRM tabs often wrap through cmd.exe.',
        neverDo: 'Do not send $env: on an HTTP WinRM tab.',
        instead: 'Use PSRP or CIM cmdlets without $env:.',
      },
    ],
  },
  {
    name: 'soap-guess-loop',
    fingerprint: 'psrp.soap-guessing-vs-payload',
    tags: ['psrp'],
    title: 'SOAP header tweaks do not fix PSRP InvalidSelectors',
    variants: [
      {
        signs: [
          [
            INVALID_SELECTORS,
            /optionset|xmlns:|sessionid|keep-alive|prefix/i,
            // Each "another" is followed only up to the next one, so that a long line costs linear time.
            /still fail|same fault|tweak|another(?:(?!another).)*probe/i,
          ],
        ],
        body: 'When Create succeeds and Receive fails, the envelope is probably already fine. Further OptionSet/prefix/SessionId changes waste the session.',
        neverDo: 'Do not run another uninstrumented live SOAP probe after 2+ identical InvalidSelectors.',
        instead:
          'Dump creationXml fragments (struct dest/type at bytes 0-8 of each PSRP message) and diff against pypsrp.',
      },
    ],
  },
  {
    name: 'exec-command-multiline-poison',
    fingerprint: 'agent.exec_command.multiline-export',
    tags: ['agent', 'shell'],
    title: 'Multi-line export/python -c in exec_command only runs the first line',
    variants: [
      {
        signs: [[/echo-mangled|only the first export|dquote prompt/i]],
        body: 'Korvash exec_command with separate export lines or inline python3 -c heredocs gets echo-mangled or only the first statement runs.',
        neverDo:
          'Do not put multiple export X= lines on separate exec_command invocations expecting them to share a shell, and do not use inline python3 -c with nested quotes.',
        instead:
          'One line with semicolons, or write_file a script then exec it. Password via stdin, never argv.',
      },
    ],
  },
];

/**
 * Built once, when the module loads, so `RULES` must be defined above it. `applyRule` may stand
 * below because function declarations are hoisted.
 */
export const EXTRACTORS: readonly LessonExtractor[] = RULES.map((rule) => ({
  name: rule.name,
  match: (text) => applyRule(rule, text),
}));

/**
 * Picks the first variant whose signs are found and merges its advice with the rule's fixed
 * fields. Matching keeps no state, so the same text gives an equal lesson each time.
 */
function applyRule(rule: FailureRule, text: string): Lesson | undefined {
  // Groups are alternatives, and the patterns within a group must all be found, in any order and
  // anywhere in the text. "WinRM Basic answered 401" fails the first group of
  // `psrp-basic-401-after-dc`, as no domain controller is mentioned, but passes the second;
  // without "Basic" it fails both. An empty group would fit every text, and an empty `signs` none.
  const advice = rule.variants.find(({ signs }) =>
    signs.some((patterns) => patterns.every((pattern) => pattern.test(text))),
  );
  if (!advice) return undefined;
  // The rule's name becomes the lesson's `extractor`, the same value that the entry in
  // `EXTRACTORS` has as its name.
  const { name: extractor, fingerprint, title, tags } = rule;
  const { body, neverDo, instead } = advice;
  // Fields are listed one by one so that `signs` stays out of the lesson. The `tags` array is the
  // rule's own and not a copy, hence its readonly type.
  return { extractor, fingerprint, title, body, neverDo, instead, tags };
}

/** The lessons of every known failure that the texts of a run, read as one, tell of. */
export function extractLessons(...parts: readonly (string | undefined)[]): Lesson[] {
  // Joining lets the signs of one group come from different parts, such as a request and an error.
  // The newline keeps the end of one part from fusing with the start of the next, and a `.` does
  // not cross it unless the pattern has the `s` flag. Absent and empty parts are dropped; with
  // none left the text is empty and no rule fits.
  const text = parts.filter(Boolean).join('\n');
  // Yields at most one lesson for each extractor, and since the rules' fingerprints all differ, no
  // fingerprint comes twice in one result.
  return EXTRACTORS.flatMap((extractor) => extractor.match(text) ?? []);
}
