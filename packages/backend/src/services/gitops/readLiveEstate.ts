/*
 * Gathers the saved connections and the automation catalogue into one flat list of manifest
 * entities. Each half is read in an attempt of its own with an empty list to fall back on, so one
 * that fails does not take the other with it. Secrets leave by two routes: playbooks lose theirs
 * before they become entities, connections afterwards.
 */
import type { Playbook } from '@tovrel/shared/automation/automation.ts';
import type { BackendSettings } from '@tovrel/shared/settings/settings.ts';
import { logger } from '@tovrel/shared/util/logger.ts';
import { isPlainObject } from '@tovrel/shared/util/plainObject.ts';
import type { AutomationManager } from '../automation/AutomationManager.ts';
import { omitCredentials } from '../redaction/omitCredentials.ts';
import type { ManifestEntity } from './manifest.ts';

const log = logger('GitOps');

export interface EstateSources {
  getSettings(): Pick<BackendSettings, 'connections'>;
  automationManager: Pick<AutomationManager, 'block'>;
}

/** The saved connections and the catalogue as entities, without any secret; what cannot be read is left out. */
export function readLiveEstate({ getSettings, automationManager }: EstateSources): ManifestEntity[] {
  const connections = log.attempt('Reading the connections', [], () =>
    Object.entries(getSettings().connections ?? {}).flatMap(([name, list]) =>
      Array.isArray(list) ? entitiesOf('connection', list, `connection:${name}`) : [],
    ),
  );
  const catalogue = log.attempt('Reading the catalogue', [], () => {
    const { groups, scripts, playbooks, templates, scheduledTasks } = automationManager.block();
    return [
      ...entitiesOf('group', groups),
      ...entitiesOf('script', scripts),
      ...entitiesOf('playbook', playbooks.map(withoutSecretDefaults)),
      ...entitiesOf('template', templates),
      ...entitiesOf('scheduledTask', scheduledTasks),
    ];
  });
  // Ids were formed before this step, so leaving out credentials cannot change them.
  return [...connections.map((entity) => ({ ...entity, spec: omitCredentials(entity.spec) })), ...catalogue];
}

/**
 * The id joins the prefix and the record's own id, or its name if that is empty. A proxy "x" from
 * the list "proxies" becomes "connection:proxies:x", as lists of different connections may use the
 * same key. Records with neither are skipped.
 */
function entitiesOf(
  kind: ManifestEntity['kind'],
  records: readonly unknown[],
  prefix: string = kind,
): ManifestEntity[] {
  return records.filter(isPlainObject).flatMap((spec) => {
    const key = spec.id || spec.name;
    return key ? [{ id: `${prefix}:${key}`, kind, spec }] : [];
  });
}

/**
 * Works on copies, since the playbook belongs to the automation manager. The secret parameter
 * itself stays, without its default value.
 */
function withoutSecretDefaults(playbook: Playbook): Playbook {
  if (!playbook.params) return playbook;
  const params = playbook.params.map((param) => {
    const { defaultValue: _hidden, ...rest } = param;
    return param.secret ? rest : param;
  });
  return { ...playbook, params };
}
