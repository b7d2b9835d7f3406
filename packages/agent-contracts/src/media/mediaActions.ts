/**
 * Lists the actions and phases of media requests once, as frozen arrays that serve both as runtime
 * values and as the source of the literal types. The guards test unknown values against these
 * arrays, and `mediaExportKindForAction` uses the export guard before it looks up a kind. The
 * result schema builds its enums from the same arrays, so an entry added here widens what that
 * schema accepts.
 */
export const REQUEST_MEDIA_ACTION_MUTATION_ACTIONS = Object.freeze([
  "import_audio",
  "record_midi",
  "record_audio",
] as const);

export const REQUEST_MEDIA_ACTION_EXPORT_ACTIONS = Object.freeze([
  "export_midi",
  "export_mix",
  "export_stems",
  "export_project_bundle",
] as const);

/**
 * Retired actions are left out, so "hum_to_midi" fails an enum built from this list.
 */
export const REQUEST_MEDIA_ACTION_PUBLIC_ACTIONS = Object.freeze([
  ...REQUEST_MEDIA_ACTION_MUTATION_ACTIONS,
  ...REQUEST_MEDIA_ACTION_EXPORT_ACTIONS,
] as const);

/** Older conversations still hold calls of these. */
export const RETIRED_REQUEST_MEDIA_ACTIONS = Object.freeze(["hum_to_midi"] as const);

/** The phases of a media request in the order in which it advances. */
export const MEDIA_ACTION_LIFECYCLE_PHASES = Object.freeze([
  "awaiting_user",
  "active",
  "committing",
  "success",
  "canceled",
  "failure",
] as const);

/**
 * Each of these must also be a lifecycle phase; a finished result can hold no other phase.
 */
export const MEDIA_ACTION_TERMINAL_PHASES = Object.freeze(["success", "canceled", "failure"] as const);

export const MEDIA_EXPORT_KINDS = Object.freeze(["midi", "mix", "stems", "project_bundle"] as const);

export type RequestMediaActionMutationAction = (typeof REQUEST_MEDIA_ACTION_MUTATION_ACTIONS)[number];
type RequestMediaActionExportAction = (typeof REQUEST_MEDIA_ACTION_EXPORT_ACTIONS)[number];
export type RequestMediaActionPublicAction = (typeof REQUEST_MEDIA_ACTION_PUBLIC_ACTIONS)[number];
type RetiredRequestMediaAction = (typeof RETIRED_REQUEST_MEDIA_ACTIONS)[number];
export type MediaActionLifecyclePhase = (typeof MEDIA_ACTION_LIFECYCLE_PHASES)[number];
export type MediaActionTerminalPhase = (typeof MEDIA_ACTION_TERMINAL_PHASES)[number];
type MediaExportKind = (typeof MEDIA_EXPORT_KINDS)[number];

/**
 * The Record type demands an entry for each export action, so a new action without a kind doesn't
 * compile.
 */
const EXPORT_KIND_OF_ACTION: Readonly<Record<RequestMediaActionExportAction, MediaExportKind>> = {
  export_midi: "midi",
  export_mix: "mix",
  export_stems: "stems",
  export_project_bundle: "project_bundle",
};

/**
 * The cast is needed because `includes` on a list of literals takes only those literals as its
 * argument.
 */
export function isRequestMediaActionMutationAction(value: unknown): value is RequestMediaActionMutationAction {
  return (REQUEST_MEDIA_ACTION_MUTATION_ACTIONS as readonly unknown[]).includes(value);
}

export function isRequestMediaActionExportAction(value: unknown): value is RequestMediaActionExportAction {
  return (REQUEST_MEDIA_ACTION_EXPORT_ACTIONS as readonly unknown[]).includes(value);
}

export function isRetiredRequestMediaAction(value: unknown): value is RetiredRequestMediaAction {
  return (RETIRED_REQUEST_MEDIA_ACTIONS as readonly unknown[]).includes(value);
}

/**
 * With an action already known to be an export, callers needn't handle undefined.
 */
export function mediaExportKindForAction(action: RequestMediaActionExportAction): MediaExportKind;
export function mediaExportKindForAction(action: unknown): MediaExportKind | undefined;
export function mediaExportKindForAction(action: unknown): MediaExportKind | undefined {
  // The guard comes first, so inherited names such as "constructor" never reach the lookup.
  return isRequestMediaActionExportAction(action) ? EXPORT_KIND_OF_ACTION[action] : undefined;
}
