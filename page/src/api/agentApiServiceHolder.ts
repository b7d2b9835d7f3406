import { createCurrentValue } from "../store/currentValue.ts";
import { createEventChannel } from "../store/eventChannel.ts";
import { AgentApiService } from "./agentApiService.ts";
import type { ServiceSettings } from "./serviceTransport.ts";

const held = createCurrentValue<AgentApiService>();
const ready = createEventChannel<AgentApiService>("agentApiServiceReady");

/** Makes the page's one client of the hosted service, or gives the settings to the one that there is. */
export function createAgentApiService(...settings: ServiceSettings): AgentApiService {
  const existing = held.current();
  if (existing) {
    existing.configure(...settings);
    return existing;
  }
  const service = new AgentApiService(...settings);
  held.bind(service);
  ready.emit(service);
  return service;
}

export const currentAgentApiService = held.current;

export function getAgentApiService(): AgentApiService {
  const service = held.current();
  if (!service) throw new Error("AgentApiService not initialized. Call createAgentApiService first.");
  return service;
}

/** For what may start before the client exists. */
export function whenAgentApiServiceReady(): Promise<AgentApiService> {
  const service = held.current();
  if (service) return Promise.resolve(service);
  return new Promise((resolve) => {
    const stopListening = ready.on((created) => {
      stopListening();
      resolve(created);
    });
  });
}
