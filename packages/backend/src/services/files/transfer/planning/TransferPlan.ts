import type { ConflictStrategy, FileTransferMode } from '@tovrel/shared/terminals/fileTransfers.ts';
import type { TerminalService } from '../../../terminal/TerminalService.ts';
import type { TransferCancellation } from '../transferCancellation.ts';
import type { TransferSide } from '../transferSides.ts';
import type { TransferNode } from './scanTree.ts';
import type { TargetClaims } from './TargetClaims.ts';

/** One source with the place that it will take. */
export interface TransferRootPlan {
  node: TransferNode;
  targetPath: string;
  targetAlreadyExisted: boolean;
}

export interface TransferPlan {
  roots: TransferRootPlan[];
  /** What a copy leaves out. */
  omittedPaths: string[];
}

export interface PlanOptions {
  terminals: TerminalService;
  source: TransferSide;
  target: TransferSide;
  /** Resolved for the target tab. */
  targetDirectory: string;
  /** Whether both tabs see the same files under the same paths. */
  isShared: boolean;
  mode: FileTransferMode;
  strategy: ConflictStrategy;
  claims: TargetClaims;
  cancellation: TransferCancellation;
}
