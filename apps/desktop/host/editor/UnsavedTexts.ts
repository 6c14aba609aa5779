import type { UnsavedText } from '@tovrel/shared/desktop/unsavedTexts.ts';
import type { DesktopShell, ShellPage } from '../shell/DesktopShell.ts';
import { TypedTextFile } from '../storage/TypedTextFile.ts';

/** No page has this id. */
const FORMER_HOST = 0;

/** What stands unsaved in the windows' editors. It outlives the page that shows it, the browser and the host. */
export class UnsavedTexts {
  readonly #shell: Pick<DesktopShell, 'windows'>;
  readonly #file: TypedTextFile;
  readonly #byPage = new Map<ShellPage['id'], readonly UnsavedText[]>();

  constructor(shell: Pick<DesktopShell, 'windows'>, userDataDir: string) {
    this.#shell = shell;
    this.#file = new TypedTextFile(userDataDir, 'unsaved-texts', () => [...this.#byPage.values()].flat());
    const stored = this.#file.read();
    if (Array.isArray(stored)) this.#byPage.set(FORMER_HOST, stored);
  }

  /** Makes the page answer for what it had before it was loaded anew, and for what no window shows any more. */
  take(page: ShellPage): readonly UnsavedText[] {
    const shownIds = this.#shell.windows().map((window) => window.page.id);
    const free = [...this.#byPage.keys()].filter((id) => id === page.id || !shownIds.includes(id));
    const texts = free.flatMap((id) => this.#byPage.get(id)!);
    for (const id of free) this.#byPage.delete(id);
    this.#byPage.set(page.id, texts);
    return texts;
  }

  /** All that the page answers for from now on. */
  keep({ id }: ShellPage, texts: readonly UnsavedText[]): void {
    this.#byPage.set(id, texts);
    this.#file.saveSoon();
  }

  save(): Promise<void> {
    return this.#file.save();
  }
}
