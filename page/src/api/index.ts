export { ApiBootstrap } from "./ApiBootstrap.tsx";
export { AgentApiError, type ApiErrorDescription, describeApiError } from "./agentApiError.ts";
export { AgentApiService } from "./agentApiService.ts";
export { createAgentApiService, getAgentApiService, whenAgentApiServiceReady } from "./agentApiServiceHolder.ts";
export { fetchFromService, followService } from "./serviceGate.ts";
export {
  clearStudioUpdateRecommendation,
  getStudioCompatibility,
  handleStudioUpdateRequiredResponse,
  onStudioCompatibilityChanged,
  type StudioCompatibility,
} from "./studioCompatibility.ts";
export { clampTempoBpm } from "./tempo.ts";
