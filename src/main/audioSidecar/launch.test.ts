/*
 * Checks which program is run as the audio host, how it is spoken to and where its socket's folder
 * lies, without starting a host. The first groups pass platform and environment in, so they give
 * the same answers on any system. The last two tests work on real folders: they point TMPDIR at a
 * fresh one and need a system with user ids and file modes.
 */
import { chmodSync, lstatSync, mkdirSync, symlinkSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { afterEach, describe, expect, it, vi } from "vitest";
import { temporaryDirectory } from "../localProject/testing/openTestStore.ts";
import { resolveAudioHostPath } from "./audioHostProgram.ts";
import {
  buildSidecarSpawnArgs,
  createSidecarLaunchEndpoint,
  resolveSidecarTransportMode,
  resolveUnixSocketDirectory,
} from "./launchEndpoint.ts";
import { nativeProgramCommand } from "./nativeProgram.ts";

afterEach(() => void vi.unstubAllEnvs());

describe("the host's program", () => {
  const packaged = { isPackaged: true, appPath: "/app", resourcesPath: "/app/resources", platform: "linux" as const };
  const developed = { ...packaged, isPackaged: false };
  const at = (path: string) => ({ env: { RAVO_AUDIO_HOST_PATH: path } });

  // The relative override is trimmed and resolved against the working directory. The last row
  // begins with the resources folder but climbs out of it to `/app/evil`, so the override is
  // ignored and the packaged default returns.
  it.each([
    [{ ...developed, env: {} }, "/app/native/ravo-audio-host/target/release/ravo-audio-host"],
    [{ ...packaged, env: {} }, "/app/resources/ravo-audio-host/ravo-audio-host"],
    [{ ...packaged, platform: "win32" as const, env: {} }, "/app/resources/ravo-audio-host/ravo-audio-host.cmd"],
    [{ ...developed, ...at(" my/host ") }, resolve("my/host")],
    [{ ...packaged, ...at("/app/resources/other") }, "/app/resources/other"],
    [{ ...packaged, ...at("/app/resources/../evil") }, "/app/resources/ravo-audio-host/ravo-audio-host"],
  ])("is found (%#)", (context, path) => {
    expect(resolveAudioHostPath(context)).toBe(path);
  });

  // From the `.cmd` file three steps up lead past `release` and `target` to `ravo-encode`, where
  // `src/main.ts` is found.
  it("is run by Node where the system starts no launcher", () => {
    const launcher = "/app/native/ravo-encode/target/release/ravo-encode";
    expect(nativeProgramCommand(launcher)).toEqual({ command: launcher, args: [] });
    expect(nativeProgramCommand(`${launcher}.cmd`)).toEqual({
      command: process.execPath,
      args: ["/app/native/ravo-encode/src/main.ts"],
    });
  });
});

// Only the exact value "1" switches to stdio; "true" doesn't. Being packaged would matter only on
// the last row's platform.
it.each([
  ["linux", false, {}, "socket"],
  ["win32", true, {}, "socket"],
  ["win32", true, { RAVO_AUDIO_HOST_FORCE_STDIO_WIN32: "1" }, "stdio"],
  ["darwin", true, { RAVO_AUDIO_HOST_USE_STDIO: "1" }, "stdio"],
  ["darwin", true, { RAVO_AUDIO_HOST_USE_STDIO: "true" }, "socket"],
  ["freebsd", false, {}, "stdio"],
] as const)("on %s (packaged: %s) with %j it is spoken to over %s", (platform, isPackaged, env, mode) => {
  expect(resolveSidecarTransportMode(isPackaged, env, platform)).toBe(mode);
});

describe("the socket's folder", () => {
  it("is the temporary one unless the path gets too long", () => {
    // This folder has 73 characters. With `/host`, a slash and a 41-character socket name the path
    // comes to 120, over the 104 allowed on macOS.
    const long = `/var/folders/${"x".repeat(60)}`;
    expect(resolveUnixSocketDirectory("host", "/tmp/me", "darwin")).toBe("/tmp/me/host");
    expect(resolveUnixSocketDirectory("host", long, "darwin")).toBe("/tmp/host");
  });

  it("belongs to the user alone", () => {
    const temporary = temporaryDirectory();
    vi.stubEnv("TMPDIR", temporary);
    mkdirSync(join(temporary, "ravo-audio-host"));
    // Set separately because the mode given to mkdir is narrowed by the umask. The folder must
    // really be open to others, so that the test sees it being closed.
    chmodSync(join(temporary, "ravo-audio-host"), 0o777);
    const folder = () => {
      const endpoint = createSidecarLaunchEndpoint("socket");
      return endpoint.mode === "socket" ? dirname(endpoint.socketArg) : "";
    };
    expect(folder()).toBe(join(temporary, "ravo-audio-host"));
    expect(lstatSync(folder()).mode & 0o777).toBe(0o700);
  });

  it("is another one where somebody has put a link", () => {
    const temporary = temporaryDirectory();
    vi.stubEnv("TMPDIR", temporary);
    // The link leads to a proper folder of the same user, so it is turned down for being a link
    // and not for its target.
    symlinkSync(temporaryDirectory(), join(temporary, "ravo-audio-host"));
    const endpoint = createSidecarLaunchEndpoint("socket");
    const [, path] = buildSidecarSpawnArgs(endpoint, 1);
    expect(dirname(path)).toBe(join(temporary, `ravo-audio-host-${process.getuid!()}`));
  });
});
