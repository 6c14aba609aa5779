import type { AutomationManager } from '../AutomationManager.ts';

/** What a run needs of the catalogue. */
export type RunCatalogue = Pick<
  AutomationManager,
  'listScripts' | 'listTemplates' | 'listPlaybooks' | 'markPlaybookRun'
>;

/** The catalogue as it stands now, so that what runs is what was judged or approved, whatever is edited meanwhile. */
export function pinCatalogue(manager: AutomationManager): RunCatalogue {
  const { scripts, templates, playbooks } = manager.block();
  return {
    listScripts: () => scripts,
    listTemplates: () => templates,
    listPlaybooks: () => playbooks,
    markPlaybookRun: (id, failure) => manager.markPlaybookRun(id, failure),
  };
}

/** The command of a saved script; `user` names, at the head of a failure's message, what refers to it. */
export function resolveScriptCommand(
  scriptId: string | undefined,
  catalogue: Pick<RunCatalogue, 'listScripts'>,
  user: string,
): string {
  const script = catalogue.listScripts().find(({ id }) => id === scriptId);
  if (!script) throw new Error(`${user} references missing script "${scriptId ?? ''}"`);
  const command = script.command.trim();
  if (!command) throw new Error(`${user} script "${script.name}" has an empty command`);
  return command;
}
