type EncodeErrorCode =
  | "invalid_arguments"
  | "input_unreadable"
  | "input_invalid"
  | "too_long"
  | "no_space"
  | "output_unwritable"
  | "encode_failed";

/** Why there is no file: the code is for the caller, the message for its log. */
export class EncodeError extends Error {
  override readonly name = "EncodeError";
  readonly code: EncodeErrorCode;

  constructor(code: EncodeErrorCode, message: string, cause?: unknown) {
    super(message, { cause });
    this.code = code;
  }
}
