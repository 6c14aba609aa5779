/** A text field as its history sees it. */
export interface EditedField<Place = unknown> {
  text(): string;
  /**
   * Whatever this returns is handed back to `select` later, so it must outlive changes to the
   * field.
   */
  place(): Place;
  /**
   * Both fields below use only the length of `removed` and don't compare it, so the caller must be
   * sure that it stands at `at`.
   */
  replace(at: number, removed: string, inserted: string): void;
  select(place: Place): void;
}

/**
 * Selection offsets and setRangeText work on these input types; on others, such as number or
 * email, setRangeText throws.
 */
const PLAIN_INPUT =
  'input:is(:not([type]), [type="text"], [type="search"], [type="password"], [type="url"], [type="tel"])';

/** None for what takes no text, nor for the emulator's field, whose keys are the shell's. */
export function editedFieldOf(element: Element | null): EditedField | undefined {
  if (!(element instanceof HTMLElement) || element.matches('.xterm-helper-textarea')) return undefined;
  if (element.matches(`textarea, ${PLAIN_INPUT}`))
    return new ControlField(element as HTMLTextAreaElement | HTMLInputElement);
  return element.isContentEditable ? new RichField(element) : undefined;
}

class ControlField implements EditedField<[start: number, end: number]> {
  readonly #control: HTMLTextAreaElement | HTMLInputElement;

  constructor(control: HTMLTextAreaElement | HTMLInputElement) {
    this.#control = control;
  }

  text(): string {
    return this.#control.value;
  }

  place(): [start: number, end: number] {
    return [this.#control.selectionStart ?? 0, this.#control.selectionEnd ?? 0];
  }

  replace(at: number, removed: string, inserted: string): void {
    // This fires no input event, so a listener for typing does not hear of it.
    this.#control.setRangeText(inserted, at, at + removed.length);
  }

  select([start, end]: [start: number, end: number]): void {
    this.#control.setSelectionRange(start, end);
  }
}

/** The way from the element down to a place in it, and the offset there. */
type Path = number[];

/** Its text is its markup. */
class RichField implements EditedField<[anchor: Path, focus: Path]> {
  readonly #element: HTMLElement;

  constructor(element: HTMLElement) {
    this.#element = element;
  }

  text(): string {
    return this.#element.innerHTML;
  }

  place(): [anchor: Path, focus: Path] {
    const selection = getSelection();
    // Anchor and focus are kept apart instead of start and end, so a selection made backwards
    // stays so.
    return [
      this.#pathTo(selection?.anchorNode, selection?.anchorOffset),
      this.#pathTo(selection?.focusNode, selection?.focusOffset),
    ];
  }

  replace(at: number, removed: string, inserted: string): void {
    const markup = this.text();
    // Setting the markup replaces every node inside, so a kept node would be dead afterwards. That
    // is why places are paths of numbers.
    this.#element.innerHTML = markup.slice(0, at) + inserted + markup.slice(at + removed.length);
  }

  select([anchor, focus]: [anchor: Path, focus: Path]): void {
    getSelection()?.setBaseAndExtent(...this.#follow(anchor), ...this.#follow(focus));
  }

  #pathTo(node: Node | null | undefined, offset = 0): Path {
    // A selection elsewhere gives an empty path, which #follow turns into the end of the element.
    if (!node || !this.#element.contains(node)) return [];
    // In a text the offset counts characters, elsewhere children. For "ab" and "cd" side by side,
    // offset 1 in "cd" becomes 2 + 1 = 3.
    const path =
      node instanceof Text ? [textBefore(node) + offset] : [countBefore(node.childNodes[offset], node)];
    // With "a" followed by a bold "xy", the caret between x and y gives [1, 0, 1]: second child,
    // its first child, one character in.
    for (let inner = node; inner !== this.#element; inner = inner.parentNode!)
      path.unshift(countBefore(inner));
    return path;
  }

  #follow(path: Path): [node: Node, offset: number] {
    let node: Node = this.#element;
    // The last number is the offset, not a step. A child that no longer exists leaves the node
    // where it is, and the offset is capped at its length.
    for (const index of path.slice(0, -1)) node = node.childNodes[index] ?? node;
    const length = node instanceof Text ? node.length : node.childNodes.length;
    return [node, Math.min(path.at(-1) ?? length, length)];
  }
}

/** Neighbouring texts count as one, which they are once their markup has been read again. */
function countBefore(node: Node | undefined, parent: Node | null | undefined = node?.parentNode): number {
  let count = 0;
  let next = node;
  // Without a node the walk starts at the parent's last child and so covers all of them, as for a
  // caret behind the last child.
  for (
    let sibling = node ? node.previousSibling : parent?.lastChild;
    sibling;
    sibling = sibling.previousSibling
  ) {
    // Texts "ab" and "cd" before an element count once: "cd" is counted, then "ab" is passed over
    // because a text follows it.
    if (!(sibling instanceof Text && (sibling.length === 0 || next instanceof Text))) count++;
    next = sibling;
  }
  return count;
}

function textBefore(text: Text): number {
  const before = text.previousSibling;
  return before instanceof Text ? before.length + textBefore(before) : 0;
}
