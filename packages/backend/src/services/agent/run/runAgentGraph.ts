import { abortIfNeeded } from '../../../util/async/abort.ts';
import type { MemorySaver } from '../../AgentHelper/utils/MemorySaver.ts';
import type { AgentRun } from './AgentRun.ts';
import { createAgentState, mergeAgentState } from './AgentState.ts';
import { AGENT_GRAPH, type AgentGraphNode, FIRST_NODE } from './agentGraph.ts';
import type { NodeName } from './routing.ts';
import { untilStopped } from './untilStopped.ts';

export interface AgentGraphOptions {
  /** The steps that a run may take before it counts as going in circles. */
  stepLimit: number;
  checkpointer: MemorySaver;
  /** Called when a step has changed the history. */
  onProgress: () => void;
  onLeftBehind: () => void;
}

/**
 * Takes the run through the graph. `run.messages` always holds the whole history as the last finished step left it; what
 * a step does after the run's stop does not count.
 */
export async function runAgentGraph(
  run: AgentRun,
  { stepLimit, checkpointer, onProgress, onLeftBehind }: AgentGraphOptions,
): Promise<void> {
  const { sessionId, signal } = run;
  let state = createAgentState(run.messages);
  let config = { configurable: { thread_id: sessionId } };
  let node: NodeName | undefined = FIRST_NODE;
  for (let step = 1; node; step++) {
    abortIfNeeded(signal);
    if (step > stepLimit) {
      throw new Error(
        `The agent stopped after ${stepLimit} steps without coming to an end. Raise the step limit in the settings, or send another message to go on.`,
      );
    }
    const current: AgentGraphNode = AGENT_GRAPH[node];
    const update = await untilStopped(Promise.resolve(current.step(state, run)), signal, onLeftBehind);
    abortIfNeeded(signal);
    state = mergeAgentState(state, update);
    run.messages = state.messages;
    run.pendingAnswer = undefined;
    if (update.messages) onProgress();
    config = await checkpointer.put(
      config,
      { id: String(step), channel_values: { ...state } },
      { node, step },
    );
    node = current.route(state, run);
  }
}
