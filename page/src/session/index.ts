export { type AuthContextValue, AuthProvider, useAuth } from "./AuthProvider.tsx";
export type { AuthClient, AuthClientSession } from "./authClient.ts";
export { isTransientAuthError, toError } from "./authErrors.ts";
export {
  getAuthenticatedUserId,
  onAuthenticatedUserChanged,
  requireAuthenticatedUserId,
  setAuthenticatedUserId,
} from "./authenticatedUser.ts";
export { type CatalogChat, catalogSlice, catalogStore } from "./catalogSlice.ts";
export { connectAuthClient } from "./connectAuthClient.ts";
export { initializationSlice, initializationStore } from "./initializationSlice.ts";
export type { PlatformAdapter } from "./platformAdapter.ts";
export { sessionSlice, sessionStore } from "./sessionSlice.ts";
