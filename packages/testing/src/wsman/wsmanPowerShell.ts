/*
 * Plays the server side of PowerShell Remoting for one runspace. Incoming fragments are joined
 * into messages, the script is read from the pipeline's XML and split at semicolons, and its
 * statements run one after another. Their output, errors and final state go back as numbered
 * fragments through the caller's `send`. The current directory and both message counters belong to
 * the pool, so they carry over from one script to the next.
 */
import { allElements, escapeXml, parseXml } from '@tovrel/backend/services/winrm/xml.ts';
import { findDirectory, type WindowsMachine } from './wsmanHost.ts';

/** What a running script has to say; objects are given in CLIXML. */
export interface PipelineIo {
  output(object: string): void;
  error(message: string): void;
  readonly ended: AbortSignal;
}

/** A statement of the host; what it throws ends the script. */
export type PowerShellStatement = (io: PipelineIo) => void | Promise<void>;

type Send = (data: Buffer) => void;

/** So small that every message needs several fragments. */
const MAX_BLOB = 60;

const RUNSPACEPOOL_STATE = 0x00021005;
const PIPELINE_OUTPUT = 0x00041004;
const ERROR_RECORD = 0x00041005;
const PIPELINE_STATE = 0x00041006;
const OPENED = 2;
const COMPLETED = 4;
const FAILED = 5;

/** One runspace of a Windows machine, reached through the messages of PowerShell Remoting. */
export class PowerShellPool {
  readonly #machine: WindowsMachine;
  readonly #statements: Readonly<Record<string, PowerShellStatement>>;
  readonly #id: Buffer;
  #directory: string;
  /**
   * Counts messages, not fragments, and separately from those sent.
   */
  #nextReceivedId = 1n;
  #nextSentId = 1n;

  /** Reads the two messages that create a pool; fails when they are not as Windows wants them. */
  constructor(
    machine: WindowsMachine,
    statements: Readonly<Record<string, PowerShellStatement>>,
    poolId: string,
    creation: Buffer,
  ) {
    this.#machine = machine;
    this.#statements = statements;
    this.#directory = machine.home;
    const [capability, init, ...others] = this.#read(creation);
    if (capability?.type !== 0x00010002 || init?.type !== 0x00010004 || others.length > 0) {
      throw new Error('The pool is not created by its two messages.');
    }
    // The comparison is exact, so `poolId` has to be in upper case with hyphens and without
    // braces.
    if (guidText(init.poolId) !== poolId)
      throw new Error(`The messages name the pool ${guidText(init.poolId)}.`);
    this.#id = init.poolId;
  }

  open(send: Send): void {
    // A pipeline id of zeros marks a message that concerns the pool itself.
    this.#send(send, Buffer.alloc(16), 0x00010002, '<Obj RefId="0"><MS /></Obj>');
    this.#send(send, Buffer.alloc(16), RUNSPACEPOOL_STATE, stateObject('RunspaceState', OPENED));
  }

  /** Runs the script of a "create pipeline" message to its end. */
  async run(message: Buffer, send: Send, ended: AbortSignal): Promise<void> {
    const [create] = this.#read(message);
    // Thrown outside the `try`, so a wrong message rejects the call instead of being reported as a
    // failed pipeline.
    if (create?.type !== 0x00021006) throw new Error('The pipeline is not created by its message.');
    const say = (type: number, object: string) => this.#send(send, create.pipelineId, type, object);
    const io: PipelineIo = {
      output: (object) => say(PIPELINE_OUTPUT, object),
      error: (text) => say(ERROR_RECORD, errorRecord(text)),
      ended,
    };
    // An unreadable script or a throwing statement ends in the state FAILED, and the effects of
    // earlier statements remain. A mere `io.error` does not stop the script, which can still end
    // as COMPLETED.
    try {
      for (const statement of splitStatements(readScript(create.body)))
        await this.#runStatement(statement, io);
      say(PIPELINE_STATE, stateObject('PipelineState', COMPLETED));
    } catch (error) {
      const reason = errorRecord(
        String(error instanceof Error ? error.message : error),
        'ExceptionAsErrorRecord',
      );
      say(PIPELINE_STATE, stateObject('PipelineState', FAILED, reason));
    }
  }

  async #runStatement(statement: string, io: PipelineIo): Promise<void> {
    const path = /^Set-Location -LiteralPath (.*)$/.exec(statement)?.[1];
    const variable = /^\$env:(\w+)$/;
    const environment: Record<string, string> = {
      COMPUTERNAME: this.#machine.name,
      ...this.#machine.environment,
    };
    if (path) {
      // Quotes go first, because the variable is recognized only when it is the whole text:
      // `"$env:TEMP"` becomes `$env:TEMP` and then its value. In single quotes, `'it''s'` becomes
      // `it's`.
      const target = path
        .replace(/^"(.*)"$/, '$1')
        .replace(/^'(.*)'$/, (_whole, text: string) => text.replaceAll("''", "'"))
        .replace(variable, (_whole, name: string) => environment[name] ?? '');
      // A relative path starts from the pool's current directory, which stays as it was when the
      // target is not found.
      const directory = findDirectory(this.#machine, this.#directory, target);
      if (directory) this.#directory = directory;
      else io.error(`Cannot find path '${target}' because it does not exist.`);
    } else if (statement === '(Get-Location).Path') {
      io.output(`<S>${escapeXml(this.#directory)}</S>`);
    } else if (variable.test(statement)) {
      io.output(`<S>${environment[statement.slice('$env:'.length)] ?? ''}</S>`);
    } else {
      // Noted before the lookup, so unknown statements are listed too.
      this.#machine.ran.push(statement);
      const program = this.#statements[statement];
      if (!program) throw new Error(`The term '${statement}' is not recognized.`);
      await program(io);
    }
  }

  /** Puts messages together from fragments, whose numbers have to be right. */
  #read(data: Buffer) {
    const messages = [];
    let parts: Buffer[] = [];
    for (let at = 0; at < data.length; ) {
      const [objectId, fragmentId, flags] = [
        data.readBigUInt64BE(at),
        data.readBigUInt64BE(at + 8),
        data[at + 16]!,
      ];
      // Numbers may skip ahead but not fall back: when 4 is due, object 6 is accepted and 7 is due
      // next, while object 3 is refused.
      const isFirst = parts.length === 0;
      // The numbers of refused messages are missing.
      if (isFirst && objectId > this.#nextReceivedId) this.#nextReceivedId = objectId;
      if (
        objectId !== this.#nextReceivedId ||
        fragmentId !== BigInt(parts.length) ||
        Boolean(flags & 1) !== isFirst
      ) {
        throw new Error(`Fragment ${fragmentId} of object ${objectId} comes out of order.`);
      }
      // A fragment's header takes 21 bytes: two numbers of 8, one byte of flags and a length of 4.
      const end = at + 21 + data.readUInt32BE(at + 17);
      parts.push(data.subarray(at + 21, end));
      at = end;
      // Bit 1 marks the first fragment and bit 2 the last; until the last one arrives, the parts
      // are only collected.
      if (!(flags & 2)) continue;
      const message = Buffer.concat(parts);
      if (message.readUInt32LE(0) !== 2) throw new Error('The message is not meant for a server.');
      messages.push({
        type: message.readUInt32LE(4),
        poolId: message.subarray(8, 24),
        pipelineId: message.subarray(24, 40),
        body: message.toString('utf8', 40),
      });
      parts = [];
      this.#nextReceivedId++;
    }
    // A message may not continue in the next call, since `parts` lives only as long as this one.
    if (parts.length > 0) throw new Error('The last message has no end.');
    return messages;
  }

  #send(send: Send, pipelineId: Buffer, type: number, object: string): void {
    const start = Buffer.alloc(8);
    start.writeUInt32LE(1, 0);
    start.writeUInt32LE(type, 4);
    const message = Buffer.concat([start, this.#id, pipelineId, Buffer.from(`\uFEFF${object}`)]);
    // The first message of `open` has 70 bytes: 40 of header, 3 of byte order mark and 27 of XML.
    // It leaves as blobs of 60 and 10 bytes with the fragment numbers 0 and 1 and the flags 1 and
    // 2.
    for (let at = 0; at < message.length; at += MAX_BLOB) {
      const blob = message.subarray(at, at + MAX_BLOB);
      const header = Buffer.alloc(21);
      header.writeBigUInt64BE(this.#nextSentId, 0);
      header.writeBigUInt64BE(BigInt(at / MAX_BLOB), 8);
      header[16] = (at === 0 ? 1 : 0) + (at + MAX_BLOB >= message.length ? 2 : 0);
      header.writeUInt32BE(blob.length, 17);
      send(Buffer.concat([header, blob]));
    }
    this.#nextSentId++;
  }
}

/** The usual form of a GUID, whose first three groups Windows stores little-endian. */
function guidText(bytes: Buffer): string {
  // The bytes 33 22 11 00 at the start read as "00112233"; the last two groups keep their byte
  // order.
  const groups = [
    bytes.readUInt32LE(0).toString(16).padStart(8, '0'),
    bytes.readUInt16LE(4).toString(16).padStart(4, '0'),
    bytes.readUInt16LE(6).toString(16).padStart(4, '0'),
    bytes.toString('hex', 8, 10),
    bytes.toString('hex', 10),
  ];
  return groups.join('-').toUpperCase();
}

/** The script of a pipeline, which has to be a well-formed object with sound references. */
function readScript(body: string): string {
  // Keys join element name and id, so "Obj0" and "TN0" can stand side by side, but neither may
  // occur twice.
  const known = new Set<string>();
  let script: string | undefined;
  for (const { name, attributes, text } of allElements(parseXml(body))) {
    const reference = attributes.get('RefId');
    if (name === 'TNRef' && !known.has(`TN${reference}`))
      throw new Error(`No types have the id ${reference}.`);
    if (name === 'Obj' || name === 'TN') {
      if (known.has(name + reference)) throw new Error(`The id ${reference} is taken.`);
      known.add(name + reference);
    }
    if (attributes.get('N') === 'Cmd') script = text;
  }
  if (script === undefined) throw new Error('The pipeline has no script.');
  // Characters may come escaped by their UTF-16 code: `_x000A_` turns into a line feed.
  return script.replaceAll(/_x([\dA-F]{4})_/g, (_whole, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  );
}

function splitStatements(script: string): string[] {
  // Semicolons inside single quotes do not split, so `'a;b'; c` gives two statements. A doubled
  // quote reads as two quoted texts side by side and stays whole; blank statements are dropped.
  const statements = script.match(/(?:'[^']*'|[^;'])+/g) ?? [];
  return statements.map((statement) => statement.trim()).filter(Boolean);
}

function stateObject(name: string, state: number, more = ''): string {
  return `<Obj RefId="0"><MS><I32 N="${name}">${state}</I32>${more}</MS></Obj>`;
}

/**
 * The ids 9 and 10 differ from the 0 of `stateObject`, so a record can stand inside a state
 * message without a clash.
 */
function errorRecord(message: string, name?: string): string {
  return (
    `<Obj RefId="9"${name ? ` N="${name}"` : ''}><ToString>${message}</ToString><MS>` +
    `<Obj N="Exception" RefId="10"><ToString>System.Exception: ${message}</ToString>` +
    `<Props><S N="Source">System</S><S N="Message">${message}</S></Props></Obj></MS></Obj>`
  );
}
