import { AssetApiClient } from "./assetApiClient.ts";

export interface AssetApiSetup {
  /** Whether this is a build for users, which no environment variable may lead elsewhere: the sign-in token goes along. */
  readonly isPackaged: boolean;
  readonly environment?: NodeJS.ProcessEnv;
  /** The token of the last sign-in. */
  readonly readStoredToken: () => Promise<string | null>;
}

const DEVELOPMENT_API_BASE_URL = "http://127.0.0.1:8787";

let setup: AssetApiSetup = { isPackaged: true, readStoredToken: async () => null };
let client: AssetApiClient | null = null;

/** Start-up says it once, before anything asks for the client. */
export function setUpAssetApi(given: AssetApiSetup): void {
  setup = given;
}

/** The main process's one client, made when it is first needed. */
export function getAssetApiClient(): AssetApiClient {
  client ??= createAssetApiClient(setup);
  return client;
}

export function createAssetApiClient(options: AssetApiSetup): AssetApiClient {
  const created = new AssetApiClient({ apiBaseUrl: initialBaseUrl(options) });
  void adoptStoredToken(created, options.readStoredToken);
  return created;
}

/** A packaged build has no address until the page gives it one. */
function initialBaseUrl({ isPackaged, environment = process.env }: AssetApiSetup): string {
  if (isPackaged) return "";
  return environment.AGENT_API_BASE_URL || environment.RAVO_API_BASE_URL || DEVELOPMENT_API_BASE_URL;
}

/** The page may sign in or out before the system's protected storage has answered. */
async function adoptStoredToken(target: AssetApiClient, read: AssetApiSetup["readStoredToken"]): Promise<void> {
  let isOvertaken = false;
  const stopListening = target.onAuthTokenChanged(() => {
    isOvertaken = true;
  });
  const token = await read().catch((error: Error) => {
    console.warn("[assets] The stored sign-in can't be read:", error.message);
    return null;
  });
  stopListening();
  if (token && !isOvertaken && target.getAuthToken() === null) target.setAuthToken(token);
}
