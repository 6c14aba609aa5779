import { commandPolicyOptions } from '../../command-policy/commandPolicyOptions.ts';
import { FileCommandPolicyStore } from '../../command-policy/FileCommandPolicyStore.ts';

/** The headless server's command policy, kept as "command-policy.json" in the data directory. */
export class NodeCommandPolicyService extends FileCommandPolicyStore {
  constructor(dataDirectory: string) {
    super(commandPolicyOptions('headless', dataDirectory));
  }
}
