import { revertAgentMutations } from "./repository/agent/agentReverts.ts";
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
} from "./repository/agent/agentRuns.ts";
import { prepareHistoricalMessageEdit } from "./repository/agent/historicalMessageEdit.ts";
import { listRunChangeSummary } from "./repository/agent/runChanges.ts";
import { importCollectedAsset, importReferencedAsset } from "./repository/assets/assetImport.ts";
import { collectReferencedAssetIds } from "./repository/assets/assetReferences.ts";
import { getProjectAssetSyncSummary } from "./repository/assets/assetSyncSummary.ts";
import { claimAssetDownload, claimNextAssetTransfer } from "./repository/assets/assetTransferClaims.ts";
import {
  completeAssetDownload,
  pauseAssetTransferForAuth,
  prepareAssetDownload,
  retryAssetTransfer,
  updateAssetTransferProgress,
  updateAssetTransferUploadUrl,
} from "./repository/assets/assetTransferProgress.ts";
import {
  recoverActiveAssetTransfers,
  repairObsoleteProvenanceConstraintTransfers,
} from "./repository/assets/assetTransferRecovery.ts";
import {
  assignCollectedAssetMutation,
  rollbackUncommittedCollectedAssetAssignment,
} from "./repository/assets/generatedAssignment.ts";
import { buildGeneratedAssignmentOps } from "./repository/assets/generatedAssignmentOps.ts";
import {
  claimNextLocalAssetGcCandidate,
  completeLocalAssetGc,
  recoverInterruptedLocalAssetGcClaims,
  releaseLocalAssetGcClaim,
} from "./repository/assets/localAssetGcClaims.ts";
import {
  reconcileLocalAssetGc,
  scheduleLocalGcCandidates,
  scheduleUnreferencedAssetGc,
  syncLocalAssetGcSchedules,
  unscheduleLocalGcCandidates,
} from "./repository/assets/localAssetGcSchedule.ts";
import { getOperationAssetDependencies } from "./repository/assets/operationAssetDependencies.ts";
import {
  completeAssetUpload,
  findPresentCollectedAssetByContentHash,
  getProjectAsset,
  listProjectAssets,
  markProjectAssetInvalid,
  markProjectAssetPresent,
  updateProjectAssetRemoteState,
} from "./repository/assets/projectAssets.ts";
import { listProjectIdsForRemoteAssetGc, updateProjectAssetRemoteGcAfter } from "./repository/assets/remoteAssetGc.ts";
import { adoptRemoteChatAttachment } from "./repository/chats/adoptedChatAttachment.ts";
import {
  deleteChatActivity,
  deleteProjectChatActivity,
  listChatActivity,
  markChatViewed,
  recordChatUserMessage,
} from "./repository/chats/chatActivity.ts";
import { bindChatAttachments, unbindChatAttachments } from "./repository/chats/chatAttachmentBinding.ts";
import { discardChatAttachment, listHeldChatAttachmentAssetIds } from "./repository/chats/chatAttachmentHolds.ts";
import {
  chatAttachmentAvailability,
  chatAttachmentProjectIsCloudBacked,
  lookupChatAttachmentHold,
} from "./repository/chats/chatAttachmentLookup.ts";
import { releaseChatAttachments } from "./repository/chats/chatAttachmentRelease.ts";
import {
  confirmChatCommand,
  enqueueChatDeleteCommand,
  enqueueChatPinCommand,
  enqueueChatRenameCommand,
  listPendingChatCommands,
} from "./repository/chats/chatCommandOutbox.ts";
import { loadLocalChatMessages, saveLocalChatMessages } from "./repository/chats/localChatMessages.ts";
import {
  createLocalChat,
  deleteLocalChat,
  getLocalChat,
  listLocalChats,
  updateLocalChat,
} from "./repository/chats/localChats.ts";
import { applyCoalescedLocalMutation } from "./repository/edits/coalescedMutation.ts";
import { foldLocalFirstBacklog, listLocalFirstFoldCandidates } from "./repository/edits/historyFoldPass.ts";
import { applyLocalMutation } from "./repository/edits/localMutation.ts";
import { getLocalMutationByClientOpId } from "./repository/edits/repeatedMutation.ts";
import { applyResolvedCommand } from "./repository/edits/resolvedCommand.ts";
import { hasPendingLocalWork } from "./repository/operationLog.ts";
import { seedProjectState, seedProjectStateIfAbsent } from "./repository/projectSeed.ts";
import { getProjectState } from "./repository/projectState.ts";
import { getCatalogProject } from "./repository/projects/catalogRows.ts";
import { mergeCloudBackedDiscovery } from "./repository/projects/cloudDiscovery.ts";
import { createLocalProject } from "./repository/projects/createLocalProject.ts";
import { duplicateLocalProject } from "./repository/projects/duplicateLocalProject.ts";
import { importLocalProject } from "./repository/projects/importLocalProject.ts";
import {
  archiveLocalProject,
  markArchivedCloudDeleteCompleted,
  reopenLocalProject,
} from "./repository/projects/projectArchive.ts";
import { listCatalogProjects, recordProjectOpened } from "./repository/projects/projectCatalog.ts";
import { renameLocalProject } from "./repository/projects/projectRename.ts";
import {
  getCurrentPublicationAttempt,
  getPublicationAttempt,
  listPendingPublicationAttempts,
} from "./repository/publication/publicationAttempts.ts";
import { finalizePublicationLocally } from "./repository/publication/publicationCutover.ts";
import { capturePublicationFence } from "./repository/publication/publicationFence.ts";
import {
  cancelPublicationAttempt,
  markPublicationAttemptBlocked,
  updatePublicationAttemptState,
} from "./repository/publication/publicationSteps.ts";
import { ensurePublicationAssetUploads } from "./repository/publication/publicationUploads.ts";
import { confirmOperation } from "./repository/sync/confirmation.ts";
import { clearConflict, getConflictContext, setConflictContext } from "./repository/sync/conflictContext.ts";
import {
  discardConflictedOperations,
  restoreConflictedOperationsToPending,
} from "./repository/sync/conflictedOperations.ts";
import { resolveConflict } from "./repository/sync/conflictResolution.ts";
import {
  claimNextOutboxEntry,
  recoverSyncingOutboxToPending,
  releaseSyncingOutboxEntry,
} from "./repository/sync/outboxClaim.ts";
import { markOutboxConflict, markOutboxDead, scheduleOutboxRetry } from "./repository/sync/outboxReports.ts";
import { getOutboxEntry, listOutboxEntries } from "./repository/sync/outboxRows.ts";
import { markOutboxTombstoned } from "./repository/sync/outboxTombstone.ts";
import { applyRemoteCatchUp } from "./repository/sync/remoteCatchUp.ts";
import { previewReseed, reseedFromCloud } from "./repository/sync/reseedFromCloud.ts";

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
  markProjectAssetPresent,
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
