/*
 * Puts the records of OpsStore, the session rooms of collabRooms and some stateless helpers behind
 * one object. Record calls pass to the store; on the way some sweep expired approvals or turn an
 * unknown jump path into an error. The store is opened with this object and closed by it, so no
 * record call may follow close(). The rooms live in a registry of the process and outlive the
 * service, which only notes those that its own calls returned.
 */
import type { CollabRoom, JumpHop, JumpPath } from '@tovrel/shared/operations/operations.ts';
import { joinSession, takeConn, whoHasConn } from './collabRooms.ts';
import { configDiff, inConfigMode, parseCdpNeighbors } from './networkDevices.ts';
import { type IncidentParts, OpsStore } from './OpsStore.ts';
import { djoinProvisionCommand, djoinRequestCommand, planOfflineJoin } from './offlineJoin.ts';
import { breakpointBefore, replayWithStubs } from './replayWithStubs.ts';

/** The front through which tools and clients reach the operations records and the aids beside them. */
export class OpsService {
  /**
   * The fields down to inConfigMode hold plain functions that use nothing of this object, so they
   * work without a store.
   */
  readonly replay = replayWithStubs;
  readonly shouldBreakpointBefore = breakpointBefore;
  readonly planOfflineJoin = planOfflineJoin;
  readonly djoinProvision = djoinProvisionCommand;
  readonly djoinRequest = djoinRequestCommand;
  readonly parseCdp = parseCdpNeighbors;
  readonly configDiff = configDiff;
  readonly inConfigMode = inConfigMode;
  readonly #store: OpsStore;
  /** The rooms that this service has touched, in that order. */
  readonly #rooms = new Map<string, CollabRoom>();

  constructor(options: { filePath: string }) {
    this.#store = new OpsStore(options);
  }

  joinCollab(sessionId: string, operator: string): CollabRoom {
    return this.#touch(joinSession(sessionId, operator));
  }

  /**
   * Throws for a session that nobody has joined. Otherwise the conn moves at once, without the
   * holder's consent, and the operator joins if not yet in the room.
   */
  takeConn(sessionId: string, operator: string): CollabRoom {
    return this.#touch(takeConn(sessionId, operator));
  }

  /** Asking about a session that nobody has joined makes its room, held by "system". */
  whoHasConn(sessionId: string): CollabRoom {
    // A room made through another service is missing from this map, so "system" joins it too; its
    // holder stays, because joining fills only an empty holder.
    const { operators } = this.#rooms.get(sessionId) ?? this.joinCollab(sessionId, 'system');
    return { sessionId, holder: whoHasConn(sessionId), operators };
  }

  listCollabSessions(): CollabRoom[] {
    // The array is new, but its rooms are the live objects of the registry, so later joins show in
    // them.
    return [...this.#rooms.values()];
  }

  openIncident(title: string, parts?: IncidentParts) {
    return this.#store.openIncident(title, parts);
  }

  getIncident(id: string) {
    return this.#store.getIncident(id);
  }

  listIncidents(status?: string) {
    return this.#store.listIncidents(status);
  }

  closeIncident(id: string, notes?: string) {
    return this.#store.closeIncident(id, notes);
  }

  defineJumpPath(name: string, hops: JumpHop[]) {
    return this.#store.defineJumpPath(name, hops);
  }

  listJumpPaths() {
    return this.#store.listJumpPaths();
  }

  grantBreakGlass(name: string, ttlMs: number): JumpPath {
    // The store answers undefined when no path has that name; throwing keeps a caller from taking
    // that for an opened window.
    const path = this.#store.grantBreakGlass(name, ttlMs);
    if (!path) throw new Error(`unknown jump path "${name}" — define it first`);
    return path;
  }

  pathAllowed(name: string) {
    return this.#store.pathAllowed(name);
  }

  rememberOutput(connection: string, command: string, output: string) {
    return this.#store.rememberOutput(connection, command, output);
  }

  listSnapshots(connection?: string) {
    return this.#store.listSnapshots(connection);
  }

  diffOutput(connection: string, command: string, output: string) {
    return this.#store.diffAndRemember(connection, command, output);
  }

  requestApproval(command: string, ttlMs: number, twoPerson = false) {
    return this.#store.requestApproval(command, ttlMs, twoPerson);
  }

  listApprovals(state?: string) {
    // The store reads states as they were written, so without this sweep a lapsed approval would
    // still be listed as pending.
    this.#store.sweepExpired();
    return this.#store.listApprovals(state);
  }

  getApproval(id: string) {
    this.#store.sweepExpired();
    return this.#store.getApproval(id);
  }

  decideApproval(id: string, who: string, approve: boolean) {
    // No sweep is needed before this, as decide does its own.
    return this.#store.decide(id, who, approve);
  }

  sweepExpiredApprovals(): number {
    return this.#store.sweepExpired();
  }

  close(): void {
    this.#store.close();
  }

  #touch(room: CollabRoom): CollabRoom {
    // The registry returns the same object for a session each time, so setting it again neither
    // duplicates the room nor changes its place.
    this.#rooms.set(room.sessionId, room);
    return room;
  }
}
