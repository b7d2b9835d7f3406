export * from "./deepLinks.ts";
export * from "./desktopProtocolHandler.ts";
export * from "./followLaunches.ts";
export * from "./installationId.ts";
export * from "./launchIntent.ts";
export * from "./localSignIn.ts";
export * from "./registerAuthIpc.ts";
export * from "./registerLaunchIpc.ts";
export { AUTH_TOKEN, createSignInSecrets } from "./signInSecrets.ts";
