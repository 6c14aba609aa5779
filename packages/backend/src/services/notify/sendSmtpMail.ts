import type { SmtpSettings } from '@tovrel/shared/settings/settings.ts';
import { messageOf } from '@tovrel/shared/util/messageOf.ts';
import { isPlainObject, type PlainObject } from '@tovrel/shared/util/plainObject.ts';
import { createTransport } from 'nodemailer';
import { secretEraser } from '../redaction/secretEraser.ts';

/** For the connection, the greeting, and each reply behind them. */
const REPLY_LIMIT_MS = 20_000;
const QUOTED_REPLY_CHARS = 200;

export interface MailMessage {
  /** A bare address, or a name with the address in angle brackets; so is each of `to`. */
  from: string;
  to: string[];
  subject: string;
  text: string;
  html: string;
}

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
export async function sendSmtpMail({ auth, ...server }: SmtpServer, message: MailMessage): Promise<string> {
  const transport = createTransport({
    ...server,
    requireTLS: auth !== undefined,
    auth: auth && loginOf(auth),
    connectionTimeout: REPLY_LIMIT_MS,
    greetingTimeout: REPLY_LIMIT_MS,
    socketTimeout: REPLY_LIMIT_MS,
    disableFileAccess: true,
    disableUrlAccess: true,
  });
  try {
    const { rejected } = await transport.sendMail(message);
    if (rejected.length > 0) throw new Error(`the server takes no mail for ${rejected.join(', ')}`);
    return 'smtp 250 sent';
  } catch (error) {
    throw new Error(describe(error, auth));
  }
}

function loginOf({ user, pass }: { user: string; pass: string }) {
  const oauth = readOAuthLogin(pass);
  return oauth ? { ...oauth, type: 'OAuth2' as const, user } : { user, pass };
}

/** Where the secret is a JSON object, it holds `clientId`, `clientSecret`, `refreshToken` and `accessUrl`. */
function readOAuthLogin(secret: string): PlainObject | undefined {
  try {
    const login: unknown = JSON.parse(secret);
    return isPlainObject(login) ? login : undefined;
  } catch {
    // A password, which may begin with a brace, too.
    return undefined;
  }
}

/** A refusal may repeat what it refuses. */
function describe(error: unknown, auth: SmtpServer['auth']): string {
  const { command, response } = error as { command?: string; response?: string };
  const { erase } = secretEraser(auth ? secretsOf(auth) : []);
  const step = !command || command === 'CONN' ? 'greeting' : command;
  const reason = erase(response ?? messageOf(error)).trim();
  return `smtp ${step} failed: ${reason.slice(0, QUOTED_REPLY_CHARS)}`;
}

function secretsOf(auth: NonNullable<SmtpServer['auth']>): string[] {
  const oauth = Object.values(readOAuthLogin(auth.pass) ?? {}).filter((value) => typeof value === 'string');
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  const plainLogin = base64(`\0${auth.user}\0${auth.pass}`);
  return [auth.pass, base64(auth.pass), plainLogin, ...oauth].filter(Boolean);
}
