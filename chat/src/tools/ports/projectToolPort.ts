import type { ExportKind, ExportReadiness } from "@corvane/agent";
import type { ProjectMutationReceipt } from "@corvane/page/project/core";
import type { AgentProjectSnapshot, ProjectAssetReferences } from "@corvane/page/project/read";
import type { ProjectOperation, WorkingGeneration } from "@corvane/project-ops";
import type { AgentTransportSnapshot, TransportCommand } from "./agentTransport.ts";

/** A change that the store already has. */
type CommittedMutation = Parameters<typeof import("@corvane/page/project/core").adoptCommittedMutation>[0];

export interface ProjectOperationsRequest {
  readonly operations: readonly ProjectOperation[];
  /** The project as it was when the operations were made: on another one they are refused. */
  readonly expectedWorkingGeneration: WorkingGeneration;
  /** A repeated request carries the same one and is applied once. */
  readonly clientOpId?: string;
  readonly coalesceKey?: string;
  readonly originatingTool?: string;
  readonly originatingAction?: string;
}

/** Makes the operations anew, for the project as it is by then. */
export type ReplanOperations = () => Promise<
  Pick<ProjectOperationsRequest, "operations" | "expectedWorkingGeneration">
>;

export interface ExportReadinessQuery {
  readonly kind?: ExportKind;
  readonly formatHint?: string;
  readonly rangeStartBeat?: number;
  readonly rangeEndBeat?: number;
}

/** Everything that a tool can see of the open project and do to it. */
export interface ProjectToolPort {
  getSnapshot(): AgentProjectSnapshot;
  getWorkingGeneration(): WorkingGeneration;
  adoptCommittedMutation(result: CommittedMutation, requestKey: string): Promise<ProjectMutationReceipt>;
  /** The user may edit the project while he is asked about the change: then it is planned anew, if that can be done. */
  applyProjectOperations(request: ProjectOperationsRequest, replan?: ReplanOperations): Promise<ProjectMutationReceipt>;
  /** The receipt of a change that was made before; null when there was none. */
  replayProjectMutation?(clientOpId: string): Promise<ProjectMutationReceipt | null>;
  listRegisteredAssets(): Promise<readonly ProjectAssetReferences[]>;
  getExportReadiness(query?: ExportReadinessQuery): Promise<ExportReadiness>;
  getTransportSnapshot(): Promise<AgentTransportSnapshot>;
  executeTransportCommand(command: TransportCommand): Promise<AgentTransportSnapshot>;
}
