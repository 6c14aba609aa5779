import { connect, isIP, type Socket } from 'node:net';
import { hostname } from 'node:os';
import { connect as connectTls, TLSSocket } from 'node:tls';
import type { SmtpSettings } from '@tovrel/shared/settings/settings.ts';
import { withTimeLimit } from '../../util/async/withTimeLimit.ts';
import { secretEraser } from '../redaction/secretEraser.ts';
import { envelopeAddress, type MailMessage, mailData } from './mailData.ts';
import { makeLineReader } from './makeLineReader.ts';

/** For each reply; the greeting's includes connecting. */
const REPLY_LIMIT_MS = 20_000;
const QUOTED_REPLY_CHARS = 200;
/** A machine may have another kind of name, which many servers refuse; an address they take. */
const GREETING_NAME = /^[a-z\d.-]+$/i;
const GREETING_ADDRESS = '[127.0.0.1]';

export interface SmtpServer {
  /** Also the name that its certificate must carry. */
  host: string;
  port: number;
  /** TLS from the first byte; otherwise by STARTTLS, where the server offers it. */
  secure: boolean;
  auth?: { user: string; pass: string };
}

export function smtpServerOf({ host, port, secure, user }: SmtpSettings, pass = ''): SmtpServer {
  return { host, port, secure, ...(user && { auth: { user, pass } }) };
}

/** Delivers one message over a connection of its own. Credentials travel only over TLS. */
export async function sendSmtpMail(server: SmtpServer, message: MailMessage): Promise<string> {
  const { host, port, secure, auth } = server;
  // An address is no server name; the certificate is checked against `host` either way.
  const identity = { host, servername: isIP(host) ? undefined : host };
  let socket: Socket = secure ? connectTls({ ...identity, port }) : connect({ host, port });
  let read = readerOf(socket);
  // A refusal may repeat what it refuses.
  const { erase } = secretEraser(auth ? [auth.pass, base64(auth.pass), plainLogin(auth)] : []);

  const step = async (name: string, command: string | undefined, ...accepted: number[]) => {
    if (command !== undefined) socket.write(`${command}\r\n`);
    const reply = await withTimeLimit(read(), REPLY_LIMIT_MS, `smtp ${name} failed: no reply in time`);
    if (accepted.includes(Number(reply.slice(0, 3)))) return reply;
    throw new Error(`smtp ${name} failed: ${erase(reply).trim().slice(0, QUOTED_REPLY_CHARS)}`);
  };

  try {
    const name = hostname();
    const hello = `EHLO ${GREETING_NAME.test(name) ? name : GREETING_ADDRESS}`;
    await step('greeting', undefined, 220);
    let offers = await step('EHLO', hello, 250);
    if (!secure && /starttls/i.test(offers)) {
      await step('STARTTLS', 'STARTTLS', 220);
      // Whatever came in the clear could be anybody's, and stays behind with the old reader.
      socket.removeAllListeners('data');
      socket = connectTls({ ...identity, socket });
      read = readerOf(socket);
      offers = await step('EHLO (post-TLS)', hello, 250);
    }
    if (auth) {
      if (!(socket instanceof TLSSocket)) {
        throw new Error('smtp AUTH LOGIN failed: the server offers no TLS, so the credentials were not sent');
      }
      if (knowsOnlyPlainLogin(offers)) {
        await step('AUTH PLAIN', `AUTH PLAIN ${plainLogin(auth)}`, 235);
      } else {
        await step('AUTH LOGIN', 'AUTH LOGIN', 334);
        await step('AUTH user', base64(auth.user), 334);
        await step('AUTH pass', base64(auth.pass), 235);
      }
    }
    await step('MAIL FROM', `MAIL FROM:<${envelopeAddress(message.from)}>`, 250);
    for (const to of message.to) await step('RCPT TO', `RCPT TO:<${envelopeAddress(to)}>`, 250, 251);
    await step('DATA', 'DATA', 354);
    await step('message body', `${mailData(message)}\r\n.`, 250);
  } catch (error) {
    socket.destroy();
    throw error;
  }
  socket.write('QUIT\r\n');
  socket.destroySoon();
  return 'smtp 250 sent';
}

/** Widespread servers offer LOGIN only after it has been switched on. */
function knowsOnlyPlainLogin(offers: string): boolean {
  const ways = /^250[ -]AUTH[ =](.*)$/im.exec(offers)?.[1] ?? '';
  return /\bPLAIN\b/i.test(ways) && !/\bLOGIN\b/i.test(ways);
}

function plainLogin({ user, pass }: NonNullable<SmtpServer['auth']>): string {
  return base64(`\0${user}\0${pass}`);
}

function base64(text: string): string {
  return Buffer.from(text).toString('base64');
}

function readerOf(socket: Socket): () => Promise<string> {
  return makeLineReader((onChunk, onFailure) => {
    socket.on('data', onChunk).on('error', onFailure);
    socket.on('close', () => onFailure(new Error('smtp server closed the connection')));
  });
}
