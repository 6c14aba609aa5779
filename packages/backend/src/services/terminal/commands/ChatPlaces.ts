import { present } from '../../../util/present.ts';
import { type CommandPlace, findMove, type Move } from './CommandPlace.ts';

export interface PlacedChat {
  id: string;
  /** Whether it has run something in the tab before, also in an earlier run of the program. */
  hasUsedTab: () => boolean;
}

/** Where a command is meant to run, and why it would not. */
export interface ExpectedPlace {
  place: CommandPlace;
  move?: Move;
}

/** Where the last command of each chat has ended in a tab. Its next one runs there, or not at all. */
export class ChatPlaces {
  /** Whether the tab is of an earlier run of the program, whose last shell is gone. */
  isTabRestored = false;
  readonly #getPlace: () => CommandPlace;
  readonly #known = new Map<string, CommandPlace>();

  constructor(getPlace: () => CommandPlace) {
    this.#getPlace = getPlace;
  }

  /** Where the chat's next command is meant to run. Of a move it is told only once: then it knows. */
  expect({ id, hasUsedTab }: PlacedChat): ExpectedPlace {
    const now = this.#getPlace();
    const known = this.#known.get(id) ?? (this.isTabRestored && hasUsedTab() ? { session: 0 } : {});
    const place = { ...now, ...present(known), sentLines: now.sentLines };
    const move = findMove(place, now);
    if (!move) return { place };
    this.learn(id, now);
    return { place: now, move };
  }

  /** The chat has led the tab there, or has been told that it stands there. */
  learn(id: string, place = this.#getPlace()): void {
    // Where a line leads that still runs, nobody knows.
    const directory = place.shell === 'own' ? place.directory : undefined;
    this.#known.set(id, { ...place, directory });
  }

  /**
   * The chat's user writes to it, and speaks of what they see: wherever they have gone by themselves is no surprise. They may
   * not have noticed that a shell has ended, or that it does before the chat's first command.
   */
  userWrites(id: string): void {
    const known = this.#known.get(id);
    const now = this.#getPlace();
    const isElsewhere = typeof now.shell === 'number';
    const mayBeUnaware =
      typeof known?.shell === 'number' && (now.shell === 'own' || now.sentLines === known.sentLines);
    if (known ? now.session === known.session && !mayBeUnaware : isElsewhere) this.learn(id, now);
  }
}
