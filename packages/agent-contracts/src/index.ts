export {
  attachmentSizeText,
  CHAT_ATTACHMENT_MAX_LISTED_MIDI_PARTS,
  chatAttachmentPartAgentText,
  formatDurationText,
} from "./attachments/agentText.ts";
export {
  CHAT_ATTACHMENT_KIND_NAMES,
  CHAT_ATTACHMENT_KINDS,
  CHAT_ATTACHMENT_MAX_FILE_NAME_LENGTH,
  CHAT_ATTACHMENT_MAX_PER_MESSAGE,
  type ChatAttachmentData,
  type ChatAttachmentKind,
  chatAttachmentDataSchema,
  chatAttachmentKindOfFileName,
  uuidText,
} from "./attachments/chatAttachment.ts";
export { cleanDisplayText } from "./attachments/displayText.ts";
export {
  AUDIO_FILE_EXTENSIONS,
  AUDIO_FILE_FORMATS,
  AUDIO_FILE_MAX_BYTES,
  type AudioFileFormat,
  audioFileFormatOf,
  audioImportDurationWarning,
  isAudioFileExtension,
  MIDI_FILE_EXTENSIONS,
  MIDI_FILE_MAX_BYTES,
  MIDI_MEDIA_TYPE,
} from "./attachments/mediaFiles.ts";
export {
  CHAT_ATTACHMENT_PART_TYPE,
  chatAttachmentDataOfPart,
  chatAttachmentListEntries,
  chatAttachmentPart,
  chatAttachmentPartsWithAssetOf,
  chatAttachmentsOfMessage,
  midiAttachmentPartCount,
} from "./attachments/messageAttachments.ts";
export { type MidiAttachmentImport, midiAttachmentImportSchema } from "./attachments/midiImport.ts";
export {
  type BarRange,
  type MidiAttachmentReading,
  type MidiWindowReading,
  midiAttachmentReadingOf,
  midiAttachmentReadingSchema,
  READ_ATTACHMENT_MAX_RAVOSCRIPT_CHARS,
  type ReadingTruncation,
} from "./attachments/midiReading.ts";
export {
  CHAT_ATTACHMENT_MAX_MIDI_NAME_LENGTH,
  CHAT_ATTACHMENT_MAX_MIDI_PARTS,
  CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_DENOMINATOR,
  CHAT_ATTACHMENT_MAX_TIME_SIGNATURE_NUMERATOR,
  type MidiAttachmentSummary,
  type MidiFileDescription,
  midiAttachmentSummaryOf,
  midiAttachmentSummarySchema,
  midiFormatSchema,
  type TimelinePosition,
} from "./attachments/midiSummary.ts";
export {
  type ImportAttachmentInput,
  type ImportAttachmentRequest,
  importAttachmentInputSchema,
  importAttachmentRequestSchema,
  type ReadAttachmentInput,
  type ReadAttachmentRequest,
  readAttachmentInputSchema,
  readAttachmentRequestSchema,
} from "./attachments/requests.ts";
export {
  AUDIO_ANALYSIS_UNAVAILABLE_CODE,
  attachmentNotFoundMessage,
  attachmentUnavailableMessage,
  SOURCE_TEMPO_NOT_MEASURED_NOTE,
} from "./attachments/toolTexts.ts";
export {
  base64DecodedByteLength,
  CHAT_TURN_AUDIO_MAX_BYTES,
  CHAT_TURN_AUDIO_MAX_SECONDS,
  CHAT_TURN_AUDIO_MEDIA_TYPE,
  type ChatTurnAudioEntry,
  type ChatTurnAudioSource,
  chatTurnAudioEntrySchema,
  chatTurnAudioSchema,
  planChatTurnAudio,
} from "./attachments/turnAudio.ts";
export type { Estimate } from "./audioEvidence/measurement.ts";
export type { MixTrackEvidence } from "./audioEvidence/mixEntries.ts";
export type { AudioEvidenceKey, AudioEvidenceTempo } from "./audioEvidence/musicalEstimates.ts";
export { validateAudioEvidencePayload } from "./audioEvidence/payloadSize.ts";
export {
  AUDIO_EVIDENCE_RANGE_SLACK_SECONDS,
  type AudioEvidenceBeatRange,
  validateAudioEvidenceBeatRange,
  validateAudioEvidenceSecondsRange,
} from "./audioEvidence/range.ts";
export {
  type AudioEvidence,
  type AudioEvidenceResult,
  type AudioEvidenceTarget,
  isInspectAudioResultData,
} from "./audioEvidence/result.ts";
export {
  isLevelEvidence,
  isSignalEvidence,
  type LevelEvidence,
  type SignalEvidence,
  type SignalEvidenceWithOptionalEstimates,
} from "./audioEvidence/signalEvidence.ts";
export {
  AUDIO_EVIDENCE_FREQUENCY_BANDS,
  AUDIO_EVIDENCE_MAX_ABSOLUTE_END_SECONDS,
  AUDIO_EVIDENCE_MAX_RANGE_SECONDS,
  AUDIO_EVIDENCE_MAX_RESULT_BYTES,
  AUDIO_EVIDENCE_PITCH_CLASSES,
  AUDIO_EVIDENCE_SCHEMA_ID,
  AUDIO_EVIDENCE_THRESHOLDS,
  AUDIO_EVIDENCE_WARNING_CODES,
  type AudioEvidenceErrorCode,
  type AudioEvidenceWarningCode,
} from "./audioEvidence/tables.ts";
export type { TrackDeltaEvidence } from "./audioEvidence/trackDelta.ts";
export { trimMixAudioEvidence } from "./audioEvidence/trimMix.ts";
export { type AudioEvidenceWarning, isAudioEvidenceWarning } from "./audioEvidence/warning.ts";
export { type EditAutomationOperation, editAutomationInputSchema } from "./automation/automationEdits.ts";
export { STUDIO_CAPABILITY_CLASSIFICATIONS } from "./capabilities/studioCapabilities.ts";
export { isDefaultChatTitle, normalizeChatTitle } from "./conversation/chatTitle.ts";
export {
  AUTO_COMPACT_MIN_MESSAGES,
  availableHistoryTokens,
  CONTEXT_COMPACTED_HEADER,
  CONTEXT_NEAR_LIMIT_PERCENT,
  CONTEXT_RESERVED_TOKENS,
  CONTEXT_WINDOW_TOKENS,
  contextUsagePercent,
  contextWindowTokens,
  estimateContext,
  isCompactionDue,
  isNearContextLimit,
  percentOfWindow,
  RESPONSE_BUDGET_TOKENS,
  SYSTEM_PROMPT_TOKEN_ESTIMATE,
  sentHistoryTokens,
  shouldCompactBeforeSend,
} from "./conversation/contextEstimate.ts";
export {
  CANCELLED_TOOL_ERROR_TEXT,
  INTERRUPTED_REQUEST_TEXT,
  repairInterruptedChatMessages,
  SETTLED_TOOL_PART_STATES,
  toolNameOfPart,
} from "./conversation/messageRepair.ts";
export {
  condensedMessageIds,
  estimateMessageTokens,
  estimateTokens,
  firstUserMessageText,
  isCompactionSummaryMessage,
  messagePartToTextLines,
} from "./conversation/messageText.ts";
export {
  type AskQuestionInput,
  type AskQuestionPrompt,
  type AskQuestionResponse,
  askQuestionInputSchema,
  askQuestionResultDataSchema,
} from "./conversation/questions.ts";
export {
  type AgentTask,
  type AgentTaskListSnapshot,
  type AgentTaskStatus,
  createAgentTaskListSnapshot,
  parseAgentTaskListSnapshot,
  updateTasksInputSchema,
} from "./conversation/taskList.ts";
export { isRealUserMessage, isSteerGuidanceMessage } from "./conversation/userMessages.ts";
export type { EditDeviceOperation } from "./device/deviceEdits.ts";
export { type EditDeviceWorkflowInput, editDeviceInputSchema } from "./device/deviceInput.ts";
export { type EditEffectChainOperation, editEffectChainInputSchema } from "./effectChain/effectChainEdits.ts";
export { type GenerateAudioInput, generateAudioInputSchema } from "./generation/generateAudioInput.ts";
export {
  type GeneratedAudioLifecycleMetadata,
  generatedAudioLifecycleMetadataSchema,
} from "./generation/generatedAudioLifecycle.ts";
export {
  type AudioClipGeneratedAudioTarget,
  audioClipGeneratedAudioTargetSchema,
  type GeneratedAudioTarget,
  type SynthOscillatorGeneratedAudioTarget,
  synthOscillatorGeneratedAudioTargetSchema,
} from "./generation/generatedAudioTarget.ts";
export { type InspectAudioInput, inspectAudioInputSchema } from "./inspect/audioInput.ts";
export { type RequestMediaActionInput, requestMediaActionInputSchema } from "./media/mediaActionInput.ts";
export {
  isDeclinedMediaRequest,
  type PublicMediaAudioAsset,
  type PublicMediaMutationReceipt,
  publicMediaExportFileSchema,
  requestMediaActionResultDataSchema,
} from "./media/mediaActionResult.ts";
export {
  isRequestMediaActionExportAction,
  isRequestMediaActionMutationAction,
  isRetiredRequestMediaAction,
  type MediaActionLifecyclePhase,
  type MediaActionTerminalPhase,
  mediaExportKindForAction,
  type RequestMediaActionMutationAction,
  type RequestMediaActionPublicAction,
} from "./media/mediaActions.ts";
export { dominantAgentFeature } from "./models/agentFeatures.ts";
export { EFFORT_LEVEL_LABELS, EFFORT_LEVELS, type EffortLevel } from "./models/effortLevels.ts";
export {
  canonicalModelId,
  getModelEffortSpec,
  MODEL_EFFORT,
  modelAcceptsAudioInput,
  resolveModelEffort,
} from "./models/modelEffort.ts";
export {
  findModelProvider,
  forOwnKeySettings,
  isByokEnabledForModel,
  MODEL_PROVIDERS,
  type ModelLab,
  modelProviderName,
  OWN_KEY_SETTINGS,
  OWN_KEYS,
  type OwnKeySetting,
  ownKeyProviderOf,
  type ProviderKeyProvider,
} from "./models/modelProviders.ts";
export {
  ALL_MODELS,
  LEGACY_MODELS,
  type ModelCategory,
  OFFERED_MODELS,
  type OfferedModelId,
} from "./models/modelTable.ts";
export { type MidiMutationResultData, midiMutationResultDataSchema } from "./notes/midiMutationResult.ts";
export { transformMidiInputSchema } from "./notes/midiTransforms.ts";
export { editRavoScriptInputSchema } from "./notes/ravoScriptEdits.ts";
export { type EditUserPresetInput, editUserPresetInputSchema } from "./presets/userPresetEdits.ts";
export { assertUserPresetResultKeys, toUserPresetSummary } from "./presets/userPresetResult.ts";
export { withRetryHint } from "./retryHint.ts";
export { type EditArrangementOperation, editArrangementInputSchema } from "./structure/arrangementEdits.ts";
export { KEY_NAMES, SCALES, type Scale, TIME_SIGNATURE_OPTIONS } from "./structure/musicalSettings.ts";
export {
  EDIT_PROJECT_MASTER_VOLUME_DB_MAX,
  EDIT_PROJECT_MASTER_VOLUME_DB_MIN,
  type EditProjectInput,
  type EditProjectUpdates,
  editProjectInputSchema,
} from "./structure/projectUpdates.ts";
export { type EditTracksInput, type EditTracksOperation, editTracksInputSchema } from "./structure/trackEdits.ts";
export { getToolDefinition, isTurnEndingTool, TOOL_DEFINITIONS } from "./toolDefinitions.ts";
export {
  type AgentToolFeatures,
  resolveToolStrategy,
  type ToolCallVariant,
  type ToolDefinition,
  type ToolStrategy,
  toolWritesDurableState,
} from "./toolKit.ts";
export { isRetiredToolName, isToolName, type RetiredToolName, TOOL_NAMES, type ToolName } from "./toolNames.ts";
export { inspectAssetsInputSchema } from "./tools/inspect_assets.ts";
export { inspectAutomationInputSchema } from "./tools/inspect_automation.ts";
export { inspectClipInputSchema } from "./tools/inspect_clip.ts";
export { inspectDeviceInputSchema } from "./tools/inspect_device.ts";
export { inspectEffectChainInputSchema } from "./tools/inspect_effect_chain.ts";
export { inspectExportReadinessInputSchema } from "./tools/inspect_export_readiness.ts";
export { inspectProjectInputSchema } from "./tools/inspect_project.ts";
export { inspectTracksInputSchema } from "./tools/inspect_tracks.ts";
export { inspectTransportInputSchema } from "./tools/inspect_transport.ts";
export {
  isClipAuditionInput,
  SET_TRANSPORT_PUBLIC_ACTIONS,
  type SetTransportInput,
  setTransportInputSchema,
} from "./transport/transportInput.ts";
export type {
  PublicTransportAudition,
  PublicTransportSnapshot,
  SetTransportResultData,
} from "./transport/transportResult.ts";
