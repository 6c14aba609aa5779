/*
 * Types what the request handlers work with. Required turns host fields that are filled in during
 * start-up into ones a handler can use without a check.
 */
import type { Services } from '@tovrel/backend/runtimes/buildServices.ts';
import type { LiveSettings } from '@tovrel/backend/services/Gateway/bridges/configurationBridges.ts';
import type { RawEventPublisher } from '@tovrel/shared/gateway/pushes.ts';
import type { DesktopHost } from '../DesktopHost.ts';
import type { AgentStores } from '../storage/openAgentStores.ts';
import type { VersionService } from '../system/VersionService.ts';

/** Everything that answering the pages takes. */
export type Collaborators = Required<
  Omit<DesktopHost, 'services' | 'openChats' | 'unsavedTexts' | 'automation'>
> &
  Services &
  AgentStores & { versionService: VersionService };

/**
 * What the adapter adds once to the collaborators and hands to each group of handlers.
 */
export type RequestContext = Collaborators & {
  settings: LiveSettings;
  /** Reaches every window and every remote client. */
  publish: RawEventPublisher;
};

/**
 * The const assertion keeps the type at true instead of boolean.
 */
export const OK = { ok: true } as const;
