import { getAgentApiService } from "../../../api/agentApiServiceHolder.ts";
import { remoteRevisionMemory } from "../../core/adoption/applyAdoptionEffects.ts";
import { ProjectRealtimeClient } from "./projectRealtimeClient.ts";

let client: ProjectRealtimeClient | null = null;

/** The page has one, made when it is first needed. */
export function getProjectRealtimeClient(): ProjectRealtimeClient {
  if (client) return client;
  const made = new ProjectRealtimeClient(getAgentApiService());
  remoteRevisionMemory.bind((revision) => made.rememberSnapshot(revision));
  client = made;
  return made;
}

/** Somebody looks whether the service is back. */
export const hurryRealtimeClient = (): void => client?.tryNow();
