// How whoever reads lines asks for one, as the text before the cursor shows it.

/** Shells, interpreters and devices. */
export const PROMPT_END = /[$#%>] $/;
/** The same where the blank may be missing, as on network devices. */
export const BARE_PROMPT_END = /[$#%>]\s*$/;
/**
 * Network devices, which put no blank behind it: a name, the part of the configuration, and "#" or ">", as in "sw1(config)#",
 * or the name in brackets, as in "<sw1>" and "[sw1-Vlanif10]". A blank stands only beside brackets, within them or behind "SSH@".
 */
export const DEVICE_PROMPT =
  /^(?!.$)(?:SSH@\S+ )?(?:[\w.:/@*!^~<>-]|\([\w.:/ *-]+\) ?|\[[\w./*~-]+\] ?)*(?:[#>]|\[[\w./*~-]+\])$/;
/** What programs print while they work. */
export const PERCENTAGE = /(?:^|\s)[\d.]+\s?%\s*$/;
/** Shells alone, without the ">" with which a script may ask for a line. */
export const SHELL_PROMPT_END = /[$#%❯➜λ»] $/;
/** Bash as it comes, for a user and for root; "postgres=# " is none of them. */
export const BASH_PROMPT_END = /(?:\$|@.*:.*#|\]#|sh-[\d.]+#) $/;
/** Shells of the language of `sh`, bash and small ones, and not "core1# ", "mysql> " or "app=*# ". */
export const SH_PROMPT_END = /(?:^#|[$%❯➜λ»]|@.*:.*#|\]#|sh-[\d.]+#|[~/][\w.~/+@-]* ?#) $/;

/** fish as it comes, for root: "root@vm /etc# ", and behind a failure "root@vm /etc [1]# ". For others it ends in ">". */
export const FISH_ROOT_PROMPT = /^[^\s@[]+@\S+ \S+(?: \[[\w|]+\])?# $/;

/** Bash as Linux systems come with it, "me@vm:~$ " and "[me@vm ~]$ ", which neither devices nor other shells imitate. */
export const SH_PROMPT = /^(?:\S+@\S+:\S*|\[\S+@\S+ \S+\])[$#] $/;

/** PowerShell, also on another machine, and cmd.exe, behind which an SSH server may have put the user's name. */
export const POWERSHELL_PROMPT = /^(?:\[.*\]: )?PS .*> ?$/;
export const WINDOWS_PROMPT = /^(?:\[.*\]: )?(?:PS .*|(?:\S+@\S+ )?[a-z]:\\.*)> ?$/i;

/** Bash and zsh when they ask for the rest of a command. Before it bash may show the mode of its line editor. */
export const CONTINUATION_PROMPT = /^(?:\((?:ins|cmd)\))?[\w ]*> /;
/** A typed line without the prompt before it. */
export function withoutPrompt(line: string): string {
  return line.replace(/^.*?[$#%>❯➜λ»] +(?=\S)/, '');
}
