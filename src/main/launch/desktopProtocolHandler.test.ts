/*
 * Runs the protocol registration through its outcomes, one table row each, and checks that exactly
 * one line is logged, at the expected level and with the expected text.
 */
import { expect, it, vi } from "vitest";
import { registerDesktopProtocolHandler } from "./desktopProtocolHandler.ts";

it.each([
  [
    "a development run",
    { isPackaged: false },
    {},
    "info",
    /^\[auth\] Development run: .* \(set CORVANE_DEV_PROTOCOL=1/,
  ],
  ["one that may", { isPackaged: false, claims: true }, { CORVANE_DEV_PROTOCOL: "1" }, "info", /Registered/],
  ["the owner already", { isPackaged: true, owns: true }, {}, "info", /already registered for zuruvoravevuru$/],
  ["a refusal", { isPackaged: true, claims: false }, {}, "warn", /Failed to register zuruvoravevuru:\/\/ protocol/],
  ["a failure", { isPackaged: true }, {}, "warn", /Failed to register/],
] as const)("claims the studio's links or says why not: %s", (_case, given, environment, level, text) => {
  const log = vi.spyOn(console, level).mockReturnValue();
  const { isPackaged, owns = false, claims } = given as { isPackaged: boolean; owns?: boolean; claims?: boolean };
  // Without claims in the row, claiming throws. That is the point of "a failure"; in the
  // development run and for the present owner it shows that claimScheme isn't reached, as the
  // throw would lead to a warning instead of the expected info.
  const claimScheme = vi.fn(() => {
    if (claims === undefined) throw new Error("no registry");
    return claims;
  });
  registerDesktopProtocolHandler({ isPackaged, ownsScheme: () => owns, claimScheme }, environment);
  expect(log).toHaveBeenCalledOnce();
  expect(log.mock.calls[0][0]).toMatch(text);
  vi.restoreAllMocks();
});
