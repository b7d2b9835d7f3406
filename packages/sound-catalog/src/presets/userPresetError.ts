/**
 * Gives failures around user presets one error class, with a code that tells callers the cause and
 * a message for display, along with the fixed text about embedded samples on tracks.
 */
export type UserPresetErrorCode =
  | "UNSUPPORTED_SCHEMA"
  | "UNSUPPORTED_DEVICE"
  | "UNSUPPORTED_CATEGORY"
  | "INVALID_NAME"
  | "INVALID_PATCH"
  | "UNAVAILABLE_LEGACY"
  | "EMBEDDED_REF_ON_TRACK"
  | "PROJECT_ASSET_UNSUPPORTED"
  | "NOT_FOUND";

/** Its message is shown to the user as it is. */
export class UserPresetError extends Error {
  override readonly name = "UserPresetError";
  readonly code: UserPresetErrorCode;

  constructor(code: UserPresetErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const EMBEDDED_REF_ON_TRACK_MESSAGE =
  "Tracks cannot persist user-library sample blobs. Apply the preset so samples become project assets.";
