import { randomUUID } from 'node:crypto';
import { abortIfNeeded } from '../../util/async/abort.ts';
import { findProperty } from './clixml.ts';
import { PipelineOutput, type PSRPScriptResult } from './PipelineOutput.ts';
import { PSRPRequests } from './PSRPRequests.ts';
import { createPipelineXml, initRunspacePoolXml, sessionCapabilityXml } from './psrpBodies.ts';
import {
  fragmentMessages,
  MessageAssembler,
  MSG,
  NIL_UUID,
  psrpMessage,
  type ReceivedMessage,
} from './psrpMessages.ts';
import { RunLimit, type RunOptions, type ShownRunOptions } from './RunLimit.ts';
import type { WinHttpOptions } from './WinHttpAuth.ts';
import { isDone, isRefusedCommand, isUnreached, readStreams } from './wsman.ts';
import { parseXml } from './xml.ts';

const PIPELINE_STREAMS: ReadonlySet<string> = new Set(['stdout', 'stderr', 'pr']);
const POOL_OPENED = 2;
/** A busy host starts a whole PowerShell for it. */
const OPENING_LIMIT_MS = 120_000;

interface RunspacePool {
  shellId: string;
  rpid: string;
  nextObjectId: number;
}

/** Runs PowerShell scripts of any length on a Windows host. */
export class PSRPTransport {
  readonly #requests: PSRPRequests;
  #pool: RunspacePool | undefined;
  /** Whether a pool with what earlier scripts have left there is gone, and nobody has been told. */
  #hasLostPool = false;
  /** Shells of pools in which a script may still be running. */
  readonly #givenUp: string[] = [];

  constructor(options: WinHttpOptions) {
    this.#requests = new PSRPRequests(options);
  }

  /** Proves that the host takes PowerShell sessions from this user. */
  async ping(): Promise<void> {
    const { shellId } = await this.#createPool();
    if (shellId) await this.#requests.delete(shellId);
  }

  /** Runs the script in a pool of its own. */
  async runScript(script: string, options?: RunOptions): Promise<PSRPScriptResult> {
    const limit = new RunLimit(options);
    const pool = await this.#openPool(limit);
    try {
      return await this.#receivePipeline(pool, await this.#sendScript(pool, script, limit), limit);
    } finally {
      await this.#requests.delete(pool.shellId);
    }
  }

  /**
   * Runs the script in the pool that is kept from run to run; one run at a time. Tells, once, that another one had to take
   * its place.
   */
  async runScriptOnPool(
    script: string,
    { onOutput, ...options }: ShownRunOptions = {},
  ): Promise<PSRPScriptResult & { hasLostPool: boolean }> {
    const limit = new RunLimit(options);
    const { pool, commandId } = await this.#startOnPool(script, limit);
    try {
      const result = await this.#receivePipeline(pool, commandId, limit, onOutput);
      const hasLostPool = this.#hasLostPool;
      this.#hasLostPool = false;
      return { ...result, hasLostPool };
    } catch (error) {
      this.#giveUpPool();
      // What its caller has given up must not run on beside the next script.
      if (limit.signal?.aborted) await this.#requests.delete(pool.shellId);
      throw error;
    }
  }

  /** Deletes all pools that are still open on the host, and ends what runs in them. */
  async closePool(): Promise<void> {
    this.#giveUpPool();
    await Promise.all(this.#givenUp.splice(0).map((shellId) => this.#requests.delete(shellId)));
  }

  /** A script may still be running in the pool, and every later one would wait behind it. */
  #giveUpPool(): void {
    if (!this.#pool) return;
    this.#givenUp.push(this.#pool.shellId);
    this.#pool = undefined;
    this.#hasLostPool = true;
  }

  async #startOnPool(script: string, limit: RunLimit): Promise<{ pool: RunspacePool; commandId: string }> {
    const kept = this.#pool;
    if (kept) {
      try {
        return { pool: kept, commandId: await this.#sendScript(kept, script, limit) };
      } catch (error) {
        if (isUnreached(error)) throw error;
        if (!isRefusedCommand(error)) {
          this.#giveUpPool();
          throw error;
        }
      }
    }
    // A host drops pools that rest for long and says so only when the next script comes. If a new pool refuses the
    // script as well, the fault lies in the script, and the kept pool stays with all that earlier ones have left there.
    const pool = await this.#openPool(limit);
    try {
      const commandId = await this.#sendScript(pool, script, limit);
      if (kept) {
        void this.#requests.delete(kept.shellId);
        this.#hasLostPool = true;
      }
      this.#pool = pool;
      return { pool, commandId };
    } catch (error) {
      await this.#requests.delete(pool.shellId);
      throw error;
    }
  }

  async #openPool(limit: RunLimit): Promise<RunspacePool> {
    const pool = await this.#createPool();
    if (!pool.shellId) throw new Error('PSRP Create succeeded but no ShellId returned.');
    try {
      await this.#waitForRunspaceOpened(pool, limit);
      return pool;
    } catch (error) {
      await this.#requests.delete(pool.shellId);
      throw error;
    }
  }

  async #createPool(): Promise<RunspacePool> {
    const rpid = randomUUID().toUpperCase();
    const messages = [
      psrpMessage(MSG.SESSION_CAPABILITY, rpid, NIL_UUID, sessionCapabilityXml()),
      psrpMessage(MSG.INIT_RUNSPACEPOOL, rpid, NIL_UUID, initRunspacePoolXml()),
    ];
    const { blob, nextObjectId } = fragmentMessages(messages, 1);
    return { shellId: await this.#requests.create(rpid, blob), rpid, nextObjectId };
  }

  async #waitForRunspaceOpened({ shellId }: RunspacePool, run: RunLimit): Promise<void> {
    const limit = run.forStep(OPENING_LIMIT_MS);
    const assembler = new MessageAssembler();
    while (true) {
      const answer = await this.#requests.receive(shellId, limit, 'PSRP runspace did not open in time');
      if (!answer) continue;
      for (const { data } of readStreams(answer)) {
        if (assembler.unfragmentMessages(data).some(saysThatPoolIsOpen)) return;
      }
      if (isDone(answer)) return;
    }
  }

  /** Starts the script and answers its command id. */
  async #sendScript(pool: RunspacePool, script: string, { signal }: RunLimit): Promise<string> {
    abortIfNeeded(signal);
    const pipelineId = randomUUID().toUpperCase();
    const message = psrpMessage(MSG.CREATE_PIPELINE, pool.rpid, pipelineId, createPipelineXml(script));
    const { blob, nextObjectId } = fragmentMessages([message], pool.nextObjectId);
    pool.nextObjectId = nextObjectId;
    return this.#requests.command(pool.shellId, pipelineId, blob);
  }

  async #receivePipeline(
    { shellId }: RunspacePool,
    commandId: string,
    limit: RunLimit,
    onOutput: ShownRunOptions['onOutput'] = () => {},
  ): Promise<PSRPScriptResult> {
    const assembler = new MessageAssembler();
    const output = new PipelineOutput();
    using _ = limit.heedInterrupt(
      () => this.#requests.stop(shellId, commandId),
      () => this.#requests.delete(shellId),
    );
    const timeOutMessage = `PSRP command timed out after ${limit.timeoutMs}ms`;
    while (true) {
      const answer = await this.#requests.receive(shellId, limit, timeOutMessage, commandId);
      if (!answer) continue;
      for (const { name, data } of readStreams(answer)) {
        if (!PIPELINE_STREAMS.has(name)) continue;
        for (const message of assembler.unfragmentMessages(data)) output.take(message);
      }
      for (const piece of output.takeNews()) onOutput(piece);
      if (output.isDone || isDone(answer)) return output.result();
    }
  }
}

function saysThatPoolIsOpen({ type, data }: ReceivedMessage): boolean {
  if (type !== MSG.RUNSPACEPOOL_STATE) return false;
  const pool = parseXml(data);
  const state = findProperty(pool, 'RunspaceState') ?? findProperty(pool, 'State');
  return Number(state?.text) === POOL_OPENED;
}
