export interface ControlCharacter {
  name: string;
  character: string;
  meaning: string;
  /** The keys that usually send it. */
  key?: string;
}

/** Name, meaning and key of the codes 0x00 to 0x1F, in code order. */
const C0_CODES: readonly (readonly [name: string, meaning: string, key?: string])[] = [
  ['NUL', 'Null'],
  ['SOH', 'Start of Heading', 'Ctrl+A'],
  ['STX', 'Start of Text', 'Ctrl+B'],
  ['ETX', 'End of Text', 'Ctrl+C'],
  ['EOT', 'End of Transmission', 'Ctrl+D'],
  ['ENQ', 'Enquiry', 'Ctrl+E'],
  ['ACK', 'Acknowledge', 'Ctrl+F'],
  ['BEL', 'Bell', 'Ctrl+G'],
  ['BS', 'Backspace', 'Ctrl+H'],
  ['HT', 'Horizontal Tab', 'Tab / Ctrl+I'],
  ['LF', 'Line Feed', 'Ctrl+J'],
  ['VT', 'Vertical Tab', 'Ctrl+K'],
  ['FF', 'Form Feed', 'Ctrl+L'],
  ['CR', 'Carriage Return', 'Enter / Ctrl+M'],
  ['SO', 'Shift Out', 'Ctrl+N'],
  ['SI', 'Shift In', 'Ctrl+O'],
  ['DLE', 'Data Link Escape', 'Ctrl+P'],
  ['DC1', 'Device Control 1 (XON)', 'Ctrl+Q'],
  ['DC2', 'Device Control 2', 'Ctrl+R'],
  ['DC3', 'Device Control 3 (XOFF)', 'Ctrl+S'],
  ['DC4', 'Device Control 4', 'Ctrl+T'],
  ['NAK', 'Negative Acknowledge', 'Ctrl+U'],
  ['SYN', 'Synchronous Idle', 'Ctrl+V'],
  ['ETB', 'End of Transmission Block', 'Ctrl+W'],
  ['CAN', 'Cancel', 'Ctrl+X'],
  ['EM', 'End of Medium', 'Ctrl+Y'],
  ['SUB', 'Substitute', 'Ctrl+Z'],
  ['ESC', 'Escape', 'ESC / Ctrl+['],
  ['FS', 'File Separator', 'Ctrl+\\'],
  ['GS', 'Group Separator', 'Ctrl+]'],
  ['RS', 'Record Separator', 'Ctrl+^'],
  ['US', 'Unit Separator', 'Ctrl+_'],
];

export const CONTROL_CHARACTERS: readonly ControlCharacter[] = [
  ...C0_CODES.map(([name, meaning, key], code) => ({
    name,
    character: String.fromCharCode(code),
    meaning,
    key,
  })),
  { name: 'DEL', character: '\x7f', meaning: 'Delete' },
];

/**
 * The names by which the model asks for a control character; they match whole and in upper case only.
 * @public
 */
export const C0_NAMES: readonly string[] = CONTROL_CHARACTERS.map(({ name }) => name);

export const C0_CHAR_BY_NAME: ReadonlyMap<string, string> = new Map(
  CONTROL_CHARACTERS.map(({ name, character }) => [name, character]),
);

export const C0_NAME_BY_CHAR: ReadonlyMap<string, string> = new Map(
  CONTROL_CHARACTERS.map(({ name, character }) => [character, name]),
);
