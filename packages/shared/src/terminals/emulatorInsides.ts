/**
 * All that this system uses of the emulators beyond their public face. Each release may change it without a word, so
 * their versions are exact, and a test asks both emulators for every member.
 */
export interface EmulatorInsides {
  /** In contrast to the public method, it hands over the parameters themselves and not a copy. */
  registerCsiHandler(
    id: { prefix?: string; final: string },
    handler: (sequence: { params: Int32Array }) => boolean,
  ): void;
  buffers: { normal: BufferInsides; alt: BufferInsides; active: BufferInsides };
  coreService: {
    isCursorHidden: boolean;
    decPrivateModes: { cursorStyle?: 'block' | 'underline' | 'bar'; cursorBlink?: boolean };
  };
  coreMouseService: { activeEncoding: string };
  _inputHandler: {
    /** How the next character will look. */
    _curAttrData: StyleInsides;
    saveCursor(): boolean;
    restoreCursor(): boolean;
    /** Tells what programs want of the colours, which only a window's emulator has. */
    onColor(listener: (requests: readonly ColorRequest[]) => void): void;
  };
  /** Without a set the characters are ASCII; programs use another one to draw frames. */
  _charsetService: { _charsets: (object | undefined)[]; glevel: number };
  _oscLinkService: {
    getLinkData(id: number): { uri: string } | undefined;
    _dataByLinkId: Map<number, { lines: { dispose(): void }[] }>;
  };
  /** `handleUserInput` has the next text parsed at once, as after a key press. */
  _writeBuffer: { handleUserInput(): void };
}

/** What only a window's emulator has, and only once it is open. */
export interface OpenEmulatorInsides extends EmulatorInsides {
  _selectionService: { _oldSelectionStart: unknown };
  /** Keeps the new size of a hidden terminal until the page is idle or the terminal is shown. */
  _renderService: { _pausedResizeTask: { set(resize: () => void): void } };
  /** Puts the field that takes the keys where the cursor is, as each move of the cursor does. */
  _syncTextArea(): void;
  _createRenderer(): PlainRendererInsides;
  /** Tells which columns of a line are to be drawn as one: from the first to the one behind the last. */
  _characterJoinerService: { getJoinedCharacters(row: number): [number, number][] };
}

/** It draws with elements of the page. */
export interface PlainRendererInsides {
  _rowFactory: {
    _themeService: { colors: { foreground: object; background: object } };
    _applyMinimumContrast(
      element: object,
      behind: object,
      color: object,
      cell: { isInverse(): number },
      ...overrides: (object | undefined)[]
    ): boolean;
  };
  _selectionRenderModel: { clear(): void };
  handleSelectionChanged(start: object | undefined, end: object | undefined, isColumns: boolean): void;
  handleCharSizeChanged(): void;
  clearTextureAtlas?(): void;
}

/** A program asks for a colour (0), sets one (1) or gives one back (2), without an index the whole palette. */
export interface ColorRequest {
  type: 0 | 1 | 2;
  index?: number;
  color?: [r: number, g: number, b: number];
}

export interface BufferInsides {
  lines: { length: number; get(index: number): LineInsides | undefined };
  markers: { length: number };
  /** Of the screen's first line. */
  ybase: number;
  x: number;
  y: number;
  savedCurAttrData: { extended: ExtendedStyleInsides };
  scrollTop: number;
  scrollBottom: number;
}

export interface LineInsides {
  length: number;
  isWrapped: boolean;
  /** Characters of several codes, by their column. */
  _combined: Record<number, string>;
  copyCellsFrom(source: LineInsides, from: number, to: number, length: number, isBackwards: boolean): void;
  resize(cols: number): void;
  loadCell<Cell extends StyleInsides>(column: number, cell: Cell): Cell;
  /** The last of several that share a cell. */
  getCodePoint(column: number): number;
  /** Puts the column of each unit of the text into `columns`, and that behind the text. */
  translateToString(isTrimmed: boolean, from: number, to: number, columns: number[]): string;
  /** Where the text ends. */
  getTrimmedLength(): number;
  /** Where the last background ends, if not the text. */
  getNoBgTrimmedLength(): number;
}

/** How a cell looks, or the next character will. */
export interface StyleInsides {
  fg: number;
  bg: number;
  /** Cells that were written together share it. */
  extended: ExtendedStyleInsides;
  hasExtendedAttrs(): number;
  /** Has to follow each change of `extended`. */
  updateExtended(): void;
  getUnderlineStyle(): number;
}

/** Links and kinds of underlines. */
export interface ExtendedStyleInsides {
  urlId: number;
  clone(): ExtendedStyleInsides;
}

/** The one way in. */
export function insidesOf(emulator: { textarea: unknown }): OpenEmulatorInsides;
export function insidesOf(emulator: object): EmulatorInsides;
export function insidesOf(emulator: object): EmulatorInsides {
  return (emulator as { _core: EmulatorInsides })._core;
}
