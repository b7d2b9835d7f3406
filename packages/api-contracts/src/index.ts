export {
  hasArrangementLayoutFields,
  hasPianoRollLayoutFields,
  isNonEmptyRecord,
  type PianoRollTarget,
  pianoRollViewportFor,
  pianoRollViewportsEqual,
  readArrangementLayout,
  readPianoRollLayout,
  resolveAutomationLaneVisibility,
} from "./projectLayout/layoutParts.ts";
export { type PianoRollViewport, sanitizePianoRollViewport } from "./projectLayout/pianoRollViewport.ts";
export {
  ARRANGEMENT_LAYOUT_DEFAULTS,
  type ArrangementLayout,
  PIANO_ROLL_LAYOUT_DEFAULTS,
  type PianoRollLayout,
  PROJECT_LAYOUT_VERSION,
  type ProjectLayoutSnapshot,
  sanitizeSelectedTrackId,
} from "./projectLayout/projectLayout.ts";
export { clampArrangementTrackHeight, DEFAULT_TRACK_HEIGHT } from "./projectLayout/trackHeight.ts";
export {
  DEFAULT_VELOCITY_LANE_HEIGHT,
  MIN_VELOCITY_LANE_HEIGHT,
  normalizeVelocityLaneHeight,
  resolveVelocityLaneStyle,
  type VelocityLaneStyle,
} from "./projectLayout/velocityLane.ts";
export {
  clampArrangementVerticalZoom,
  clampArrangementZoomBars,
  clampDisplayedBars,
  clampLayoutScroll,
  clampNoteZoom,
  DEFAULT_ARRANGEMENT_VERTICAL_ZOOM,
  DEFAULT_ARRANGEMENT_ZOOM_BARS,
  LAYOUT_SCROLL_TOLERANCE,
  LAYOUT_ZOOM_TOLERANCE,
} from "./projectLayout/zoom.ts";
export {
  AGENT_PRESET_IDS,
  type AgentPresetId,
  PROVIDER_KEY_PROVIDERS,
  type ProfileRow,
  userSettingsRowSchema,
} from "./routes/accountRoutes.ts";
export { type ApiContract, buildContractPath, type ContractPathOptions } from "./routes/apiContract.ts";
export { apiContracts } from "./routes/apiContracts.ts";
export { collectContractDrift, studioUpdateRequiredSchema } from "./routes/commonSchemas.ts";
export {
  FEATURE_FLAGS_OFF,
  type FeatureFlagKey,
  type FeatureFlags,
  isKnownFeatureFlag,
  knownFeatureFlags,
} from "./routes/featureFlags.ts";
export {
  type AuthUser,
  authSessionSchema,
  authUserSchema,
  BACKEND_KEY_HEADER,
  SESSION_ROUTES,
} from "./signIn/sessionRoutes.ts";
