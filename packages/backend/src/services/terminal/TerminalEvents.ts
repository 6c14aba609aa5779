import type { FileWrite } from '@tovrel/shared/desktop/filesystem.ts';
import type { PushChannel, Pushes, RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import { Listeners } from '@tovrel/shared/util/Listeners.ts';
import { logger } from '@tovrel/shared/util/logger.ts';

const log = logger('TerminalService');

/** Everything that the terminal service tells others. */
export class TerminalEvents {
  publisher: RawEventPublisher | null = null;
  readonly created = new Listeners<[terminalId: string]>();
  readonly data = new Listeners<[terminalId: string]>();
  readonly closed = new Listeners<[terminalId: string]>((error, terminalId) => {
    log.warn(`terminal close listener failed for ${terminalId}:`, error);
  });

  readonly fileWritten = new Listeners<[FileWrite]>();

  send<Channel extends PushChannel>(channel: Channel, data: Pushes[Channel]): void {
    if (!this.publisher) {
      log.warn(`Missing rawEventPublisher, dropped event: ${channel}`);
      return;
    }
    try {
      this.publisher(channel, data);
    } catch (error) {
      // The tab goes on, whatever happens to those who watch it.
      log.warn(`Publishing ${channel} failed:`, error);
    }
  }
}
