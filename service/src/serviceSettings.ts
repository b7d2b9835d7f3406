import { homedir } from "node:os";
import { join } from "node:path";

export interface ServiceSettings {
  /** Where everything is kept. */
  readonly dataFolder: string;
  /** Absent, it is 8787, or a free port that is then kept. */
  readonly port?: number;
  readonly host: string;
  /** Needed as soon as other computers can reach the service. */
  readonly password?: string;
  /** A server that speaks the OpenAI protocol, for all questions to the agent. */
  readonly localModel?: LocalModel;
  /** Makes the instruments ready that every new studio downloads first. */
  readonly preparesInstruments?: boolean;
}

export interface LocalModel {
  readonly baseUrl: string;
  /** Absent, it is the first that the server lists. */
  readonly model?: string;
  readonly apiKey?: string;
}

export function readServiceSettings(environment: NodeJS.ProcessEnv): ServiceSettings {
  const text = (name: string) => environment[name]?.trim() || undefined;
  const address = text("RAVO_MODEL_BASE_URL");
  const baseUrl = address && (address.includes("://") ? address : `http://${address}`);
  return {
    dataFolder: text("RAVO_SERVICE_DATA") ?? join(studioDataFolder(environment), "service"),
    port: portOf(text("PORT")),
    host: text("RAVO_SERVICE_HOST") ?? "127.0.0.1",
    password: text("RAVO_SERVICE_PASSWORD"),
    preparesInstruments: text("RAVO_SERVICE_PREPARES_INSTRUMENTS") !== undefined,
    ...(baseUrl && { localModel: { baseUrl, model: text("RAVO_MODEL"), apiKey: text("RAVO_MODEL_API_KEY") } }),
  };
}

function portOf(text: string | undefined): number | undefined {
  if (text === undefined) return undefined;
  const port = Number(text);
  if (Number.isInteger(port) && port >= 0 && port < 65536) return port;
  throw new Error(`PORT is "${text}", which isn't a port.`);
}

/** As the studio itself finds it. */
function studioDataFolder(environment: NodeJS.ProcessEnv): string {
  const home = homedir();
  if (process.platform === "win32") {
    return join(environment.APPDATA || join(home, "AppData", "Roaming"), "Corvane Studio");
  }
  if (process.platform === "darwin") return join(home, "Library", "Application Support", "Corvane Studio");
  return join(environment.XDG_DATA_HOME || join(home, ".local", "share"), "corvane-studio");
}
