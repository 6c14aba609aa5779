import type { CollabRoom } from '@tovrel/shared/operations/operations.ts';

/** One registry for the process: two services must not give one session two holders. */
const rooms = new Map<string, CollabRoom>();

/** The first operator to join has the conn. */
export function joinSession(sessionId: string, operator: string): CollabRoom {
  const room = rooms.get(sessionId) ?? { sessionId, operators: [], holder: null };
  rooms.set(sessionId, room);
  if (!room.operators.includes(operator)) room.operators.push(operator);
  room.holder ??= operator;
  return room;
}

export function takeConn(sessionId: string, operator: string): CollabRoom {
  if (!rooms.has(sessionId)) throw new Error('no session');
  return Object.assign(joinSession(sessionId, operator), { holder: operator });
}

export function whoHasConn(sessionId: string): string | null {
  return rooms.get(sessionId)?.holder ?? null;
}
