import { observable } from 'mobx';
import type { AppStore } from '../stores/AppStore.ts';
import type { SettingsSectionId } from '../stores/windows/Overlays.ts';
import { AccessTokenForm } from './gateway/AccessTokenForm.ts';
import { ExposureDraft } from './gateway/ExposureDraft.ts';
import { MemoryDraft } from './memory/MemoryDraft.ts';

/** What was typed or unfolded in a section and waits there while the user looks at another. */
export class SettingsDrafts {
  readonly ruleTexts = observable({ allowlist: '', denylist: '', asklist: '' });
  readonly expandedRuleLists = observable({ allowlist: false, denylist: false, asklist: false });
  /** By the name of the block, as `useBlockDraft` left it. */
  readonly blocks = new Map<string, unknown>();
  /** By the name of the block: the section in which it holds what is not saved. */
  readonly unsaved = new Map<string, SettingsSectionId>();
  readonly exposure: ExposureDraft;
  readonly accessToken: AccessTokenForm;
  readonly memory: MemoryDraft;

  constructor(store: AppStore) {
    this.exposure = new ExposureDraft(store);
    this.accessToken = new AccessTokenForm(store);
    this.memory = new MemoryDraft(store);
  }
}
