export { registerDesktopProtocolHandler } from "./desktopProtocolHandler.ts";
export { followLaunches } from "./followLaunches.ts";
export { getInstallationId } from "./installationId.ts";
export { createLocalSignIn, withConfirmationKey } from "./localSignIn.ts";
export { registerAuthIpc } from "./registerAuthIpc.ts";
export { registerLaunchIpc } from "./registerLaunchIpc.ts";
export { AUTH_TOKEN, createSignInSecrets } from "./signInSecrets.ts";
