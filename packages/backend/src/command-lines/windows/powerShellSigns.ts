// The lexical rules of PowerShell, as far as they tell where its commands stand.

// More signs than those on a keyboard are blanks, quotation marks and dashes.
const BLANK = String.raw`[\t\v\f\u0085\p{Z}]`;
const SINGLE = String.raw`['\u2018-\u201b]`;
const DOUBLE = String.raw`["\u201c-\u201e]`;
const DASH = String.raw`[-\u2013-\u2015]`;
/** It takes the meaning of the letter behind it. */
const ESCAPE = String.raw`\x60`;
const ANY = String.raw`[\s\S]`;
/** Where a word ends, whatever begins behind it. */
const BOUNDARY = String.raw`(?:$|${BLANK}|[\n;|&,(){}])`;

/** Matches where a reader stands. */
const pattern = (parts: TemplateStringsArray, ...values: string[]) =>
  new RegExp(String.raw(parts, ...values), 'iuy');

/** Also the end of a line that goes on in the next one, and comments. One without an end takes all that follows. */
export const BLANKS = pattern`(?:${BLANK}|${ESCAPE}(?:${BLANK}|\n)|<#${ANY}*?(?:#>|$)|#[^\n]*)+`;
export const BETWEEN_STATEMENTS = pattern`(?:${BLANKS.source}|[\n;])*`;
export const END_OF_STATEMENTS = pattern`$|[)\]}]`;
export const END_OF_COMMAND = pattern`$|[\n;|&)\]}]`;
export const LINK = pattern`\|\|?|&&`;
export const BACKGROUND = pattern`&`;

const SPACE = String.raw`(?:${BLANK}|\n)*`;
const BEHIND_BLOCK = String.raw`(?<=\}${SPACE})`;
/** They stand before the condition of a block, its list or its parameters. */
export const KEYWORD_WITH_HEAD = pattern`(?:for|foreach|if|switch(?:${BLANK}+-[a-z]+)*|while|${BEHIND_BLOCK}(?:elseif|until)|(?<=(?:^|[{\]])${SPACE})param)${SPACE}(?=\()`;
export const KEYWORD_OF_BLOCK = pattern`(?:begin|data|default|do|else|end|finally|process|try)${SPACE}(?=\{)|(?:catch|trap)(?=${BOUNDARY})${SPACE}(?=[[{])|(?:filter|function)${BLANK}+[\w\p{L}:-]+${SPACE}(?=[({])|${BEHIND_BLOCK}else${SPACE}(?=if)`;
/** Behind these no other keyword stands. Some take the name of a loop. */
export const KEYWORD_OF_END = pattern`(?:exit|return|throw)(?=${BOUNDARY})|(?:break|continue)(?=${BOUNDARY})(?:${BLANK}+[\w\p{L}]+)?`;

/** What follows names a command, even where it is quoted or a value. */
export const CALL = pattern`&(?!&)|\.(?=${BOUNDARY}|\$|${SINGLE}|${DOUBLE})`;

export const NUMBER = pattern`(?:0x[\da-f]+|(?:\d+(?:\.(?!\.)\d*)?|\.\d+)(?:e[-+]?\d+)?)(?:u?[dlnsy])?(?:[gkmpt]b)?(?=${BOUNDARY}|${DASH}|\.\.|[%*+/!=\]])`;
export const START_OF_EXPRESSION = pattern`${SINGLE}|${DOUBLE}|[$({[,]|\+(?!=)|@(?:[({]|${SINGLE}|${DOUBLE})|!(?=${BLANK}*[$(!])|${DASH}(?:[-$(\d]|(?:b?not|[ci]?split|join)${BOUNDARY})|${NUMBER.source}`;
export const VARIABLE = pattern`\$(?:\{[^}]*\}|[\w\p{L}?]+(?::[\w\p{L}]+)?|[$^])|@[\w\p{L}]+`;
/** What a playbook fills in as a value, and to PowerShell a block that is not run. */
export const PLACEHOLDER = pattern`\{\{\s*\w+\s*\}\}`;
export const MEMBER = pattern`(?:\?\.|\.|::)\s*(?:\$?[\w\p{L}]+|${SINGLE}[^'\u2018-\u201b]*${SINGLE}|${DOUBLE}[^"\u201c-\u201e]*${DOUBLE})`;
/** Types, attributes and plain indices, which hold no commands. */
export const PLAIN_BRACKETS = pattern`\[(?:[\w\s.,+:*&=-]|\[[\w\s.,]*\])*(?:(?<=\w)\((?:[^(){}${ESCAPE}$#]|\$\w)*\))?\]`;
export const BRACKET = pattern`\[`;
export const ASSIGNMENT = pattern`(?:[-+*/%]|\?\?)?=`;
export const IN = pattern`in(?=${BOUNDARY})`;
export const OPERATOR = pattern`${DASH}[a-z]+|${DASH}|[+*/%,!?:.]`;
/** The name of an entry in a table. */
export const KEY = pattern`[\w-]+\s*=`;

export const GROUP = pattern`@\{|[@$]?\(|\{`;
export const SUBEXPRESSION = pattern`\$\(`;
export const BLOCK = pattern`\{`;
export const OPENING = pattern`[({]`;
export const CLOSING = pattern`[)\]}]`;

export const MERGING = pattern`[\d*]>&\d(?=${BOUNDARY})`;
export const REDIRECTION = pattern`[\d*]?>>?`;
/** A list goes on in the next line. */
export const COMMA = pattern`,${SPACE}`;
/** The rest of the line goes to the program as it is written. */
export const VERBATIM = pattern`--%(?=${BOUNDARY})(?:${DOUBLE}[^"\u201c-\u201e\n]*${DOUBLE}?|[^\n|&]|&(?!&))*`;
export const LETTERS = pattern`[^\s\u0085\p{Z}"'\u2018-\u201e${ESCAPE}$(){}@,;|&>#]+|${ESCAPE}?${ANY}`;
export const END_OF_WORD = pattern`$|${BLANK}|[\n;|&,)}>]`;
const BEGINNING = String.raw`(?:^|${BLANK}|[\n;|&,(){}>])`;
/** To some words, such as options and the names of loops, these are an end all the same. */
export const POSSIBLE_END = pattern`${ESCAPE}[\n;|&(){}]|\$\{(?<=${BEGINNING}(?:${DASH}|[:@])\S*)|["'\u2018-\u201e](?<=${BEGINNING}:\w*.)`;
/** Behind a word that has closed, these begin something else, and behind others they are letters. */
export const START_OR_LETTER = pattern`<?#|@|--%`;

export const SINGLE_QUOTED = pattern`${SINGLE}(?:[^'\u2018-\u201b]|${SINGLE}{2})*${SINGLE}(?!${SINGLE})`;
export const OPEN_QUOTE = pattern`${SINGLE}`;
export const DOUBLE_QUOTED = { start: pattern`${DOUBLE}`, end: pattern`${DOUBLE}(?!${DOUBLE})` };
export const SINGLE_HERE_STRING = pattern`@${SINGLE}${BLANK}*(?=\n)${ANY}*?\n${SINGLE}@`;
export const DOUBLE_HERE_STRING = {
  start: pattern`@${DOUBLE}${BLANK}*(?=\n)`,
  end: pattern`\n${DOUBLE}@`,
};
export const LETTERS_IN_TEXT = pattern`(?:[^"\u201c-\u201e$${ESCAPE}\n]|${ESCAPE}${ANY}|${DOUBLE}{2})+|${ANY}`;
