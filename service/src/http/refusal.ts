/** What a request is answered with when it can't be served. Its message is for the user. */
export class Refusal extends Error {
  override readonly name = "Refusal";
  readonly status: number;
  readonly code: string;
  /** Further members of the answer's body. */
  readonly details: object;

  constructor(status: number, code: string, message: string, details: object = {}) {
    super(message);
    this.status = status;
    this.code = code;
    this.details = details;
  }
}

export const notFound = (what: string): Refusal => new Refusal(404, "NOT_FOUND", `${what} was not found.`);
export const signInRequired = (): Refusal => new Refusal(401, "AUTH_REQUIRED", "Unauthorized: please sign in.");
