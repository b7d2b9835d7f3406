import { adoptRemoteChatAttachment } from "./repository/adoptedChatAttachment.ts";
import { revertAgentMutations } from "./repository/agentReverts.ts";
import {
  createAgentRun,
  createAgentRunOperation,
  createAgentRunStep,
  listAgentMutationTurns,
  listAgentRunOperations,
  listAgentRunSteps,
  listNonterminalAgentRuns,
  updateAgentRun,
  updateAgentRunOperation,
  updateAgentRunStep,
} from "./repository/agentRuns.ts";
import { importCollectedAsset, importReferencedAsset } from "./repository/assetImport.ts";
import { collectReferencedAssetIds } from "./repository/assetReferences.ts";
import { getProjectAssetSyncSummary } from "./repository/assetSyncSummary.ts";
import { claimAssetDownload, claimNextAssetTransfer } from "./repository/assetTransferClaims.ts";
import {
  completeAssetDownload,
  pauseAssetTransferForAuth,
  prepareAssetDownload,
  retryAssetTransfer,
  updateAssetTransferProgress,
  updateAssetTransferUploadUrl,
} from "./repository/assetTransferProgress.ts";
import {
  recoverActiveAssetTransfers,
  repairObsoleteProvenanceConstraintTransfers,
} from "./repository/assetTransferRecovery.ts";
import { getCatalogProject } from "./repository/catalogRows.ts";
import {
  deleteChatActivity,
  deleteProjectChatActivity,
  listChatActivity,
  markChatViewed,
  recordChatUserMessage,
} from "./repository/chatActivity.ts";
import { bindChatAttachments, unbindChatAttachments } from "./repository/chatAttachmentBinding.ts";
import { discardChatAttachment, listHeldChatAttachmentAssetIds } from "./repository/chatAttachmentHolds.ts";
import {
  chatAttachmentAvailability,
  chatAttachmentProjectIsCloudBacked,
  lookupChatAttachmentHold,
} from "./repository/chatAttachmentLookup.ts";
import { releaseChatAttachments } from "./repository/chatAttachmentRelease.ts";
import {
  confirmChatCommand,
  enqueueChatDeleteCommand,
  enqueueChatPinCommand,
  enqueueChatRenameCommand,
  listPendingChatCommands,
} from "./repository/chatCommandOutbox.ts";
import { mergeCloudBackedDiscovery } from "./repository/cloudDiscovery.ts";
import { applyCoalescedLocalMutation } from "./repository/coalescedMutation.ts";
import { confirmOperation } from "./repository/confirmation.ts";
import { clearConflict, getConflictContext, setConflictContext } from "./repository/conflictContext.ts";
import {
  discardConflictedOperations,
  restoreConflictedOperationsToPending,
} from "./repository/conflictedOperations.ts";
import { resolveConflict } from "./repository/conflictResolution.ts";
import { createLocalProject } from "./repository/createLocalProject.ts";
import { duplicateLocalProject } from "./repository/duplicateLocalProject.ts";
import {
  assignCollectedAssetMutation,
  rollbackUncommittedCollectedAssetAssignment,
} from "./repository/generatedAssignment.ts";
import { buildGeneratedAssignmentOps } from "./repository/generatedAssignmentOps.ts";
import { prepareHistoricalMessageEdit } from "./repository/historicalMessageEdit.ts";
import { foldLocalFirstBacklog, listLocalFirstFoldCandidates } from "./repository/historyFoldPass.ts";
import { importLocalProject } from "./repository/importLocalProject.ts";
import {
  claimNextLocalAssetGcCandidate,
  completeLocalAssetGc,
  recoverInterruptedLocalAssetGcClaims,
  releaseLocalAssetGcClaim,
} from "./repository/localAssetGcClaims.ts";
import {
  reconcileLocalAssetGc,
  scheduleLocalGcCandidates,
  scheduleUnreferencedAssetGc,
  syncLocalAssetGcSchedules,
  unscheduleLocalGcCandidates,
} from "./repository/localAssetGcSchedule.ts";
import { loadLocalChatMessages, saveLocalChatMessages } from "./repository/localChatMessages.ts";
import {
  createLocalChat,
  deleteLocalChat,
  getLocalChat,
  listLocalChats,
  updateLocalChat,
} from "./repository/localChats.ts";
import { applyLocalMutation } from "./repository/localMutation.ts";
import { getOperationAssetDependencies } from "./repository/operationAssetDependencies.ts";
import { hasPendingLocalWork } from "./repository/operationLog.ts";
import {
  claimNextOutboxEntry,
  recoverSyncingOutboxToPending,
  releaseSyncingOutboxEntry,
} from "./repository/outboxClaim.ts";
import { markOutboxConflict, markOutboxDead, scheduleOutboxRetry } from "./repository/outboxReports.ts";
import { getOutboxEntry, listOutboxEntries } from "./repository/outboxRows.ts";
import { markOutboxTombstoned } from "./repository/outboxTombstone.ts";
import {
  archiveLocalProject,
  markArchivedCloudDeleteCompleted,
  reopenLocalProject,
} from "./repository/projectArchive.ts";
import {
  completeAssetUpload,
  findPresentCollectedAssetByContentHash,
  getProjectAsset,
  listProjectAssets,
  markProjectAssetInvalid,
  updateProjectAssetRemoteState,
} from "./repository/projectAssets.ts";
import { listCatalogProjects, recordProjectOpened } from "./repository/projectCatalog.ts";
import { renameLocalProject } from "./repository/projectRename.ts";
import { seedProjectState, seedProjectStateIfAbsent } from "./repository/projectSeed.ts";
import { getProjectState } from "./repository/projectState.ts";
import {
  getCurrentPublicationAttempt,
  getPublicationAttempt,
  listPendingPublicationAttempts,
} from "./repository/publicationAttempts.ts";
import { finalizePublicationLocally } from "./repository/publicationCutover.ts";
import { capturePublicationFence } from "./repository/publicationFence.ts";
import {
  cancelPublicationAttempt,
  markPublicationAttemptBlocked,
  updatePublicationAttemptState,
} from "./repository/publicationSteps.ts";
import { ensurePublicationAssetUploads } from "./repository/publicationUploads.ts";
import { listProjectIdsForRemoteAssetGc, updateProjectAssetRemoteGcAfter } from "./repository/remoteAssetGc.ts";
import { applyRemoteCatchUp } from "./repository/remoteCatchUp.ts";
import { getLocalMutationByClientOpId } from "./repository/repeatedMutation.ts";
import { previewReseed, reseedFromCloud } from "./repository/reseedFromCloud.ts";
import { applyResolvedCommand } from "./repository/resolvedCommand.ts";
import { listRunChangeSummary } from "./repository/runChanges.ts";

// What the store can do for others: each operation is a method of the repository.

/** What the page asks for: each is also served to it, by the channel of the same name. */
export const PAGE_OPERATIONS = {
  seedProjectStateIfAbsent,
  getProjectState,
  hasPendingLocalWork,

  createAgentRun,
  updateAgentRun,
  listNonterminalAgentRuns,
  createAgentRunStep,
  updateAgentRunStep,
  listAgentRunSteps,
  createAgentRunOperation,
  updateAgentRunOperation,
  listAgentRunOperations,
  listAgentMutationTurns,
  revertAgentMutations,
  prepareHistoricalMessageEdit,

  applyLocalMutation,
  applyCoalescedLocalMutation,
  applyResolvedCommand,
  getLocalMutationByClientOpId,

  applyRemoteCatchUp,
  confirmOperation,
  claimNextOutboxEntry,
  listOutboxEntries,
  getOutboxEntry,
  scheduleOutboxRetry,
  markOutboxDead,
  markOutboxConflict,
  markOutboxTombstoned,
  releaseSyncingOutboxEntry,
  recoverSyncingOutboxToPending,

  getConflictContext,
  setConflictContext,
  clearConflict,
  restoreConflictedOperationsToPending,
  discardConflictedOperations,

  previewReseed,
  reseedFromCloud,
  resolveConflict,

  getProjectAsset,
  listProjectAssets,
  getProjectAssetSyncSummary,

  createLocalProject,
  listCatalogProjects,
  getCatalogProject,
  recordProjectOpened,
  renameLocalProject,
  duplicateLocalProject,
  archiveLocalProject,
  reopenLocalProject,
  markArchivedCloudDeleteCompleted,
  mergeCloudBackedDiscovery,

  capturePublicationFence,
  getCurrentPublicationAttempt,
  getPublicationAttempt,
  markPublicationAttemptBlocked,
  cancelPublicationAttempt,
  updatePublicationAttemptState,
  listPendingPublicationAttempts,
  ensurePublicationAssetUploads,
  finalizePublicationLocally,

  enqueueChatRenameCommand,
  enqueueChatPinCommand,
  enqueueChatDeleteCommand,
  confirmChatCommand,
  listPendingChatCommands,
  createLocalChat,
  listLocalChats,
  getLocalChat,
  updateLocalChat,
  deleteLocalChat,
  loadLocalChatMessages,
  saveLocalChatMessages,

  listChatActivity,
  recordChatUserMessage,
  markChatViewed,
  deleteChatActivity,

  listRunChangeSummary,
};

/** What only the main process itself asks for. */
export const SERVICE_OPERATIONS = {
  seedProjectState,
  listLocalFirstFoldCandidates,
  foldLocalFirstBacklog,
  importLocalProject,
  deleteProjectChatActivity,

  assignCollectedAssetMutation,
  buildGeneratedAssignmentOps,
  rollbackUncommittedCollectedAssetAssignment,

  importCollectedAsset,
  importReferencedAsset,
  findPresentCollectedAssetByContentHash,
  markProjectAssetInvalid,
  updateProjectAssetRemoteState,
  getOperationAssetDependencies,

  recoverActiveAssetTransfers,
  repairObsoleteProvenanceConstraintTransfers,
  claimNextAssetTransfer,
  claimAssetDownload,
  updateAssetTransferProgress,
  updateAssetTransferUploadUrl,
  prepareAssetDownload,
  completeAssetDownload,
  completeAssetUpload,
  pauseAssetTransferForAuth,
  retryAssetTransfer,

  collectReferencedAssetIds,
  reconcileLocalAssetGc,
  scheduleUnreferencedAssetGc,
  syncLocalAssetGcSchedules,
  recoverInterruptedLocalAssetGcClaims,
  claimNextLocalAssetGcCandidate,
  completeLocalAssetGc,
  releaseLocalAssetGcClaim,
  scheduleLocalGcCandidates,
  unscheduleLocalGcCandidates,
  listProjectIdsForRemoteAssetGc,
  updateProjectAssetRemoteGcAfter,

  bindChatAttachments,
  unbindChatAttachments,
  discardChatAttachment,
  releaseChatAttachments,
  chatAttachmentAvailability,
  lookupChatAttachmentHold,
  chatAttachmentProjectIsCloudBacked,
  adoptRemoteChatAttachment,
  listHeldChatAttachmentAssetIds,
};
