import type { SavedSerialConnection } from '@tovrel/shared/settings/settings.ts';
import { SERIAL_FLOW_CONTROLS, SERIAL_PARITIES } from '@tovrel/shared/terminals/connectionConfigs.ts';
import { z } from 'zod';
import { createRecordId } from '../../../util/createRecordId.ts';
import type { ToolExecutionContext } from '../ToolExecutionContext.ts';
import {
  type ConnectionTool,
  connectionToolSchema,
  manageSavedConnections,
  TERSE_REFUSALS,
} from './connections/manageSavedConnections.ts';

const baudRate = z.int().min(1);

export const serialConnectionFieldsSchema = z.object({
  name: z.string().min(1).describe('Display name; must be unique'),
  path: z
    .string()
    .min(1)
    .describe('Path of the serial device in its operating system, such as /dev/ttyUSB0 or COM3'),
  baudRate: baudRate.default(9600),
  dataBits: z.enum(['5', '6', '7', '8']).optional().describe('Data bits (8 by default)'),
  parity: z.enum(SERIAL_PARITIES).optional().describe('Parity (none by default)'),
  stopBits: z.enum(['1', '2']).optional().describe('Stop bits (1 by default)'),
  flowControl: z.enum(SERIAL_FLOW_CONTROLS).optional().describe('Flow control (none by default)'),
  groupId: z.string().optional().describe('Id of a saved group or folder'),
  notes: z.string().optional().describe('Free-form operator notes'),
});

export const manageSerialConnectionSchema = connectionToolSchema(
  serialConnectionFieldsSchema,
  serialConnectionFieldsSchema.extend({ baudRate }).partial(),
  { action: 'create / update (by id) / delete (by id) / list saved serial connections' },
);

type SerialFields = z.output<typeof serialConnectionFieldsSchema>;

const SERIAL_TOOL: ConnectionTool<SavedSerialConnection, SerialFields> = {
  name: 'manage_serial_connection',
  kind: 'serial',
  list: (manager) => manager.listSerial(),
  create: (manager, fields) =>
    manager.createSerial({ id: createRecordId('serial'), ...fields, ...frameOf(fields) }),
  update: (manager, stored, fields) =>
    manager.updateSerial({ id: stored.id, ...fields, ...frameOf(fields, stored) }),
  delete: (manager, id) => manager.deleteSerial(id),
  summarize: ({ name, id, path, baudRate }) => `${name} (id=${id}, ${path} @ ${baudRate} baud)`,
  texts: {
    ...TERSE_REFUSALS,
    requiredFields: 'name and path',
    duplicate: 'A saved serial connection named',
    nextStep: [
      'Open a tab with open_terminal_tab using Name',
      ', then interact with write_stdin / read_terminal_tab.',
    ],
  },
};

/** Keeps the saved serial connections; it opens no device. */
export function manageSerialConnection(
  args: z.output<typeof manageSerialConnectionSchema>,
  context: ToolExecutionContext,
): Promise<string> {
  return manageSavedConnections(SERIAL_TOOL, args, context);
}

/** How the line frames its bytes: models give texts, entries always hold both numbers. */
function frameOf(
  { dataBits, stopBits }: Partial<SerialFields>,
  stored?: SavedSerialConnection,
): Required<Pick<SavedSerialConnection, 'dataBits' | 'stopBits'>> {
  return {
    dataBits: dataBits ? (Number(dataBits) as 5 | 6 | 7 | 8) : (stored?.dataBits ?? 8),
    stopBits: stopBits ? (Number(stopBits) as 1 | 2) : (stored?.stopBits ?? 1),
  };
}
