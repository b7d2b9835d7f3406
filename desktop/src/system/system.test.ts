/*
 * Runs the system modules on Linux against a temporary folder in place of the user's own settings.
 * Small shell scripts, put first in PATH, replace `xdg-open` and `xdg-mime` and write down what
 * they were given. The tests then compare those records, the files that were written and the
 * answers. For credentials there is no such script: the session bus is made unreachable instead.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { removeTemporaryFolders, temporaryFolder } from "../testing/startStudio.ts";
import { createCredentialStorage } from "./credentials.ts";
import { openWithSystem } from "./opener.ts";
import { userFolder } from "./places.ts";
import { claimScheme, ownsScheme } from "./schemeOwner.ts";

afterAll(removeTemporaryFolders);

describe.skipIf(process.platform !== "linux")("what the system does for the application", () => {
  let folder: string;
  // The folder goes before the real PATH, so a script written there wins while `sh`, `cat` and the
  // like are still found. The data and config folders don't exist yet; a test or the code has to
  // make them.
  beforeEach(() => {
    folder = temporaryFolder();
    vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
    vi.stubEnv("XDG_DATA_HOME", join(folder, "data"));
    vi.stubEnv("XDG_CONFIG_HOME", join(folder, "config"));
  });
  afterEach(() => vi.unstubAllEnvs());

  /** Takes the place of a program of the system. */
  function program(name: string, script: string) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    // A newly written file isn't executable, and could not be started as a program.
    chmodSync(join(folder, name), 0o755);
  }

  it("opens addresses and files as they are, and tells why one could not be opened", async () => {
    // Each argument is logged with a bar after it, so a target that was split up would show more
    // bars than one.
    program(
      "xdg-open",
      `printf '%s|' "$@" >> "${folder}/opened"; case "$1" in *gone*) echo "no such file" >&2; exit 2;; esac`,
    );
    // A shell that read this text would run `touch` and change it; the log below must hold it
    // letter for letter.
    const target = `https://example.org/?a=1&b=$(touch ${folder}/harm)"; touch ${folder}/harm`;
    expect(await openWithSystem(target)).toBe("");
    expect(await openWithSystem("/gone")).toBe("no such file");
    expect(readFileSync(join(folder, "opened"), "utf8")).toBe(`${target}|/gone|`);
  });

  it("claims a scheme for a launcher, and knows when another has it", () => {
    // A claim passes the entry's name as the second argument, which is stored; a query prints it.
    // Before the first claim there is nothing to print, so nobody owns the scheme.
    program("xdg-mime", `file="${folder}/claims"; if [ "$1" = query ]; then cat "$file"; else echo "$2" > "$file"; fi`);
    const launcher = { program: "/opt/My Studio/node", args: ["/opt/100%/main.ts"] };
    expect(ownsScheme("teststudio", "Studio", launcher)).toBe(false);
    expect(claimScheme("teststudio", "Studio", launcher)).toBe(true);
    expect(ownsScheme("teststudio", "Studio", launcher)).toBe(true);
    // The default is still the same file name here, so the difference can be found only in the
    // entry's content.
    expect(ownsScheme("teststudio", "Studio", { ...launcher, program: "/usr/bin/node" })).toBe(false);
    const entry = readFileSync(join(folder, "data/applications/teststudio-handler.desktop"), "utf8");
    // A percent sign is special in such a command, so 100% is written as 100%%.
    expect(entry).toContain('Exec="/opt/My Studio/node" "/opt/100%%/main.ts" %u\n');
  });

  it("finds the user's folders where they have put them", () => {
    mkdirSync(join(folder, "config"));
    // $HOME stands in the file literally, and `userFolder` has to replace it.
    writeFileSync(
      join(folder, "config/user-dirs.dirs"),
      'XDG_MUSIC_DIR="$HOME/Musik"\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n',
    );
    expect(userFolder("documents")).toBe(join(process.env.HOME!, "Dokumente"));
    expect(userFolder("music")).toBe(join(process.env.HOME!, "Musik"));
  });

  it("keeps no secret where there is no protected storage", async () => {
    // No bus answers at this address, so the secret service can't be reached. Both calls must fail
    // with the wrapped message, and not keep the secret elsewhere or report it as missing.
    vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere");
    const storage = createCredentialStorage("Test Studio");
    await expect(storage.set("authToken", "secret")).rejects.toThrow("protected storage can't be used");
    await expect(storage.get("authToken")).rejects.toThrow("protected storage can't be used");
  });
});
