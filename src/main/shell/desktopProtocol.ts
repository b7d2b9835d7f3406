/** The scheme of the links that open the studio from outside. */
export const DESKTOP_PROTOCOL = "zuruvoravevuru";

/** The deep links among a launch's arguments, in order. */
export function extractProtocolUrls(args: unknown): string[] {
  if (!Array.isArray(args)) return [];
  return args.filter((arg) => typeof arg === "string" && URL.parse(arg)?.protocol === `${DESKTOP_PROTOCOL}:`);
}

/** For the log: a link's query and fragment may carry a sign-in. */
export function describeDesktopProtocolUrl(address: string): string {
  const url = URL.parse(address);
  return url ? `${url.protocol}//${url.host}${url.pathname}` : "<invalid-url>";
}

/** A development run leaves the links to the installed studio, unless it is told otherwise. */
export function shouldClaimDesktopProtocol(isPackaged: boolean, environment: NodeJS.ProcessEnv): boolean {
  return isPackaged || environment.CORVANE_DEV_PROTOCOL === "1";
}
