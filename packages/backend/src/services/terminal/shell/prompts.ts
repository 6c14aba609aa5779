// How whoever reads lines asks for one, as the text before the cursor shows it.

/** Shells, interpreters and devices. */
export const PROMPT_END = /[$#%>] $/;
/** The same where the blank may be missing, as on network devices. */
export const BARE_PROMPT_END = /[$#%>]\s*$/;
/** Network devices, which put no blank behind it: "sw1#", "sw1(config-if)#", "<sw1>", "[sw1-Vlanif10]". */
export const DEVICE_PROMPT = /^(?:[\w.@:/-]+(?:\([\w-]+\))?[#>]|<[\w.-]+>|\[[~*]?[\w./-]+\])$/;
/** What programs print while they work. */
export const PERCENTAGE = /(?:^|\s)[\d.]+\s?%\s*$/;
/** Shells alone, without the ">" with which a script may ask for a line. */
export const SHELL_PROMPT_END = /[$#%❯➜λ»] $/;
/** Bash as it comes, for a user and for root; "postgres=# " is none of them. */
export const BASH_PROMPT_END = /(?:\$|@.*:.*#|\]#|sh-[\d.]+#) $/;
/** Interpreters, and shells that are none of the language of `sh`: "mysql> ", "(gdb) ", "app=# ". */
export const OTHER_LANGUAGE_PROMPT_END = /(?:>|=#|[):]) ?$/;

/** Bash and zsh when they ask for the rest of a command. */
export const CONTINUATION_PROMPT = /^[\w ]*> /;
/** A typed line without the prompt before it. */
export function withoutPrompt(line: string): string {
  return line.replace(/^.*?[$#%>❯➜λ»] +(?=\S)/, '');
}
