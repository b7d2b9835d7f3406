import { type ApiContract, apiContracts, buildContractPath, type ContractPathOptions } from "@corvane/api-contracts";
import { isTransientAuthError, toError } from "../session/authErrors.ts";
import { AgentApiError, apiErrorMessage } from "./agentApiError.ts";
import { parseApiErrorPayload } from "./errorPayload.ts";
import { readContractResponse } from "./readContractResponse.ts";
import { fetchFromService } from "./serviceGate.ts";
import { handleStudioUpdateRequiredResponse } from "./studioCompatibility.ts";

/** A service that doesn't answer must not hold up whoever asks: on a dead network that would be minutes. */
const REQUEST_TIMEOUT_MS = 30_000;
/** For what carries files, long texts or a whole project: on a slow line it would be cut off again and again. */
const LARGE_REQUEST_TIMEOUT_MS = 120_000;
const LARGE_BODY_LENGTH = 256 * 1024;
const LARGE_CONTRACTS: ReadonlySet<ApiContract> = new Set([
  apiContracts.publication.finalize,
  apiContracts.projects.snapshot,
  apiContracts.chats.loadMessages,
]);

/** Who asks the service, and from which studio. */
export type ServiceSettings = [
  baseUrl: string,
  /** Asked anew for every attempt. */
  getAuthToken: () => string | null | undefined,
  /** Without it a refused token is final. */
  refreshSession?: (() => Promise<unknown>) | undefined,
  installationId?: string | undefined,
  clientVersion?: string | undefined,
];

export interface RequestSettings {
  body?: string;
  /** The request may outlive the page. */
  keepalive?: boolean;
  headers?: Record<string, string>;
}

type Request = Omit<RequestSettings, "body"> & { body?: string | FormData };

/** The way to the hosted service, whichever route is asked. */
export class ServiceTransport {
  #baseUrl = "";
  #getAuthToken: ServiceSettings[1] = () => null;
  #refreshSession: ServiceSettings[2];
  #installationId: string | undefined;
  #clientVersion: string | undefined;

  constructor(...settings: ServiceSettings) {
    this.configure(...settings);
  }

  /** Replaces all settings. Requests that are on their way use them from their next attempt on. */
  configure(...[baseUrl, getAuthToken, refreshSession, installationId, clientVersion]: ServiceSettings): void {
    this.#baseUrl = baseUrl;
    this.#getAuthToken = getAuthToken;
    this.#refreshSession = refreshSession;
    this.#installationId = installationId;
    this.#clientVersion = clientVersion;
  }

  getBaseUrl(): string {
    return this.#baseUrl;
  }

  getInstallationId(): string | undefined {
    return this.#installationId;
  }

  resolveAuthToken(): string | null | undefined {
    return this.#getAuthToken();
  }

  platformHeaders(): Record<string, string> {
    return {
      "X-Ravo-Platform": "desktop",
      ...(this.#installationId && { "X-Ravo-Installation-Id": this.#installationId }),
      ...(this.#clientVersion && { "X-Ravo-Client-Version": this.#clientVersion }),
    };
  }

  getRealtimeUrl(): string {
    const socketUrl = this.#baseUrl.replace(/\/$/, "").replace(/^http(s?):\/\//, "ws$1://");
    const query = this.#clientVersion ? `?${new URLSearchParams({ clientVersion: this.#clientVersion })}` : "";
    return `${socketUrl}/agent/realtime${query}`;
  }

  async refreshAuthSession(): Promise<void> {
    if (!this.#refreshSession) {
      throw new Error("Authentication failed: Session recovery is unavailable. Please log in again.");
    }
    try {
      await this.#refreshSession();
    } catch (error) {
      console.error("[AgentApiService] Token refresh failed:", error);
      // Who is told to sign in again signs out first, and can't come back without a network.
      if (isTransientAuthError(toError(error))) throw error;
      throw new Error("Authentication failed: Token refresh unsuccessful. Please log in again.");
    }
  }

  async request<Answer>(
    contract: ApiContract<Answer>,
    options: ContractPathOptions = {},
    settings: RequestSettings = {},
  ): Promise<Answer> {
    return readContractResponse(await this.#send(contract, options, settings), contract);
  }

  async requestFormData<Answer>(
    contract: ApiContract<Answer>,
    options: ContractPathOptions,
    body: FormData,
  ): Promise<Answer> {
    return readContractResponse(await this.#send(contract, options, { body }), contract);
  }

  /** Throws what a refusal says. */
  async requireOk(response: Response): Promise<Response> {
    if (response.ok) return response;
    const { status } = response;
    const raw = await response.text().catch(() => "Unknown error");
    const details = parseApiErrorPayload(raw);
    handleStudioUpdateRequiredResponse(status, details.payload);
    throw new AgentApiError(apiErrorMessage(status, details.payloadMessage), { status, raw, ...details });
  }

  /** An access token that has run out is renewed once. */
  async #send(contract: ApiContract, options: ContractPathOptions, settings: Request): Promise<Response> {
    const path = buildContractPath(contract, options);
    const { body = "" } = settings;
    const isLarge = LARGE_CONTRACTS.has(contract) || body instanceof FormData || body.length > LARGE_BODY_LENGTH;
    const attempt = () =>
      fetchFromService(`${this.#baseUrl}${path}`, {
        ...settings,
        method: contract.method,
        headers: this.#headersFor(settings),
        signal: AbortSignal.timeout(isLarge ? LARGE_REQUEST_TIMEOUT_MS : REQUEST_TIMEOUT_MS),
      });
    const response = await attempt();
    if (response.status !== 401 || !this.#refreshSession) return this.requireOk(response);
    await this.refreshAuthSession();
    return this.requireOk(await attempt());
  }

  #headersFor({ body, headers }: Request): Headers {
    const token = this.resolveAuthToken();
    // A form brings its own type, with the mark between its parts.
    const merged = new Headers(body instanceof FormData ? {} : { "Content-Type": "application/json" });
    const later = { ...this.platformHeaders(), ...(token && { Authorization: `Bearer ${token}` }), ...headers };
    for (const [name, value] of Object.entries(later)) merged.set(name, value);
    return merged;
  }
}
