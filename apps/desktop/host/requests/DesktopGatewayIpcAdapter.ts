/*
 * Joins the groups of request handlers into one table and registers it with the shell. The
 * constructor builds the context that all groups share, and registerHandlers passes it to each of
 * them. The type of the table ties it to the list of channels, less those the start-up registers
 * itself.
 */
import { createLiveSettings } from '@tovrel/backend/services/Gateway/bridges/configurationBridges.ts';
import type { RequestChannel } from '@tovrel/shared/desktop/channels.ts';
import type { ChatRequests } from '@tovrel/shared/desktop/chats.ts';
import type { MonitorRequests } from '@tovrel/shared/desktop/monitor.ts';
import type { ReportRequests } from '@tovrel/shared/desktop/reports.ts';
import type { UnsavedTextRequests } from '@tovrel/shared/desktop/unsavedTexts.ts';
import type { WindowRequests } from '@tovrel/shared/desktop/windows.ts';
import type { RequestHandlers } from '../shell/DesktopShell.ts';
import { agentRequests } from './agentRequests.ts';
import type { Collaborators, RequestContext } from './Collaborators.ts';
import { filesystemRequests } from './filesystemRequests.ts';
import { settingsRequests } from './settingsRequests.ts';
import { systemRequests } from './systemRequests.ts';
import { terminalRequests } from './terminalRequests.ts';
import { toolingRequests } from './toolingRequests.ts';

/** The start-up registers these as soon as what answers them stands. */
type AnsweredElsewhere =
  | `historyMigration:${string}`
  | keyof (ChatRequests & MonitorRequests & ReportRequests & UnsavedTextRequests & WindowRequests);

/** Answers the pages' requests from the services; a channel that nobody answers fails the build here. */
export class DesktopGatewayIpcAdapter {
  /**
   * Put together once. A field that is set on the host afterwards does not appear in it.
   */
  readonly #context: RequestContext;

  constructor(collaborators: Collaborators) {
    const { settingsService, agentService, gatewayService } = collaborators;
    this.#context = {
      ...collaborators,
      settings: createLiveSettings(settingsService, agentService),
      // Calls the method on the service itself, so it keeps its this when handlers pass publish
      // around.
      publish: (channel, data) => gatewayService.broadcastRaw(channel, data),
    };
  }

  registerHandlers(): void {
    const context = this.#context;
    // A channel missing from the groups is a type error here. One that stands in two groups is not
    // noticed: the later spread answers it.
    const handlers: RequestHandlers<Exclude<RequestChannel, AnsweredElsewhere>> = {
      ...agentRequests(context),
      ...filesystemRequests(context),
      ...settingsRequests(context),
      ...systemRequests(context),
      ...terminalRequests(context),
      ...toolingRequests(context),
    };
    context.shell.handle(handlers);
  }
}
