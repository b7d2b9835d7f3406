/*
 * Turns questions about a project's assets into JSON requests to the hosted service, and holds the
 * address and the token that they are sent with. The public methods only choose a path and a body;
 * one private method sends them and sorts the outcomes. Without a token it throws a plain error
 * and sends nothing, a refusal becomes an error with its status, and a failure of the connection
 * passes through as `fetch` threw it. Callers rely on these differences to decide whether to stop,
 * skip or try again.
 */
import type { GeneratedAssetProvenance, GeneratedAssetProvenanceSource } from "@corvane/sound-catalog";

/** The hosted service answered that it won't. */
export class AssetApiError extends Error {
  override readonly name = "AssetApiError";
  /**
   * Callers choose by this: the remote collection ends its pass at 401 or 403 and skips the
   * project at 404, and an upload takes 409 to mean that the file is there.
   */
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

interface AssetReservationRequest {
  readonly contentHash: string;
  readonly byteLength: number;
  readonly mediaType?: string;
  readonly durationSeconds?: number;
  readonly channels?: number;
  readonly sampleRate?: number;
  readonly generatedProvenance?: GeneratedAssetProvenance;
  /** In place of a provenance that is here without its prompt. */
  readonly generatedProvenanceSource?: GeneratedAssetProvenanceSource;
}

interface AssetReservation {
  /** "available" when the service has the bytes already; otherwise they go to `upload`. */
  readonly state: string;
  /**
   * Comes with either state. An upload hands it back when it finalizes, and gives it to its caller
   * as the asset's name.
   */
  readonly objectKey: string;
  readonly upload?: {
    /** Where the upload is created, by the tus protocol. */
    readonly endpoint?: string;
    /**
     * Without it an upload is sent in chunks of 6 MiB.
     */
    readonly chunkSize?: number;
    /**
     * Only values that are text go on to the tus upload; others are dropped there.
     */
    readonly metadata?: Readonly<Record<string, unknown>>;
  };
}

interface AssetFinalizationRequest {
  readonly objectKey: string;
  readonly contentHash: string;
  readonly byteLength: number;
  readonly generatedProvenanceSource?: GeneratedAssetProvenanceSource;
}

export interface AssetDownloadAuthorization {
  readonly contentHash: string;
  /**
   * The length may come as text, so it has to be converted before it is compared with a number.
   */
  readonly byteLength: number | string;
  /** Where the bytes are, for whoever has the address: no token goes there. */
  readonly signedUrl: string;
  readonly objectKey?: string;
  readonly generatedProvenance?: unknown;
  readonly mediaType?: string;
}

interface NamedAsset {
  readonly assetId: string;
}

export interface RemoteAssetGcSchedule {
  /**
   * `gcAfter` is a date as text; the local store gets it in milliseconds since 1970.
   */
  readonly scheduled: readonly (NamedAsset & { readonly gcAfter: string })[];
  readonly unscheduled: readonly NamedAsset[];
}

export interface RemoteAssetGcCollection {
  readonly collected: readonly NamedAsset[];
  readonly skippedReferenced: readonly NamedAsset[];
}

export interface AssetApiConfig {
  readonly apiBaseUrl: string;
  /** Left as it is unless given; null signs out. */
  readonly authToken?: string | null;
}

/** Asks the hosted service about the assets of projects. It tries once: when to try again is the callers' business. */
export class AssetApiClient {
  #apiBaseUrl: string;
  #authToken: string | null;
  readonly #tokenListeners = new Set<() => void>();

  constructor({ apiBaseUrl, authToken = null }: AssetApiConfig) {
    this.#apiBaseUrl = apiBaseUrl;
    this.#authToken = authToken;
  }

  configure({ apiBaseUrl, authToken }: AssetApiConfig): void {
    this.#apiBaseUrl = apiBaseUrl;
    // Undefined and null differ here: undefined keeps the user signed in, null signs out. Neither
    // way are the listeners told.
    if (authToken !== undefined) this.#authToken = authToken;
  }

  setAuthToken(token: string | null): void {
    this.#authToken = token;
    // The token is set first, because listeners get no argument and ask for it themselves. They
    // are called from a copy, so one that stops listening meanwhile doesn't disturb the round.
    // Setting the same token again tells them too.
    for (const listener of [...this.#tokenListeners]) listener();
  }

  /** Answers how to stop listening. */
  onAuthTokenChanged(listener: () => void): () => void {
    this.#tokenListeners.add(listener);
    return () => this.#tokenListeners.delete(listener);
  }

  getAuthToken(): string | null {
    return this.#authToken;
  }

  getApiBaseUrl(): string {
    return this.#apiBaseUrl;
  }

  reserveProjectAsset(projectId: string, assetId: string, body: AssetReservationRequest): Promise<AssetReservation> {
    return this.#post([projectId, "assets", assetId, "reservation"], body);
  }

  finalizeProjectAsset(projectId: string, assetId: string, body: AssetFinalizationRequest): Promise<unknown> {
    return this.#post([projectId, "assets", assetId, "finalization"], body);
  }

  authorizeProjectAssetDownload(projectId: string, assetId: string): Promise<AssetDownloadAuthorization> {
    return this.#post([projectId, "assets", assetId, "download-authorization"], {});
  }

  scheduleProjectAssetGc(projectId: string, body: object = {}): Promise<RemoteAssetGcSchedule> {
    return this.#post([projectId, "assets", "gc", "schedule"], body);
  }

  collectProjectAssetGc(projectId: string, body: object = {}): Promise<RemoteAssetGcCollection> {
    return this.#post([projectId, "assets", "gc", "collect"], body);
  }

  async #post<Answer>(segments: readonly string[], body: object): Promise<Answer> {
    if (!this.#authToken) throw new Error("auth_required");
    // Each segment is encoded by itself, so an id such as "a/b" becomes a%2Fb and stays one
    // segment instead of leading to another address.
    const path = segments.map(encodeURIComponent).join("/");
    const answer = await fetch(`${this.#apiBaseUrl}/agent/projects/${path}`, {
      method: "POST",
      headers: { "Content-Type": "application/json", Authorization: `Bearer ${this.#authToken}` },
      body: JSON.stringify(body),
    });
    // A body that breaks off or isn't JSON throws here, and not as an `AssetApiError`, although
    // the status was good.
    if (answer.ok) return (await answer.json()) as Answer;
    // The body becomes the message unchanged, since `refusalText` parses it as JSON to find what
    // to tell the user.
    throw new AssetApiError((await answer.text()) || `Request failed: ${answer.status}`, answer.status);
  }
}
