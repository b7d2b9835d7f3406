/*
 * Sorts in a fresh Node process under a Swedish locale, since the collator takes its language
 * once, when its module loads.
 */
import { execFileSync } from "node:child_process";
import { expect, it } from "vitest";

// Windows has one language for all programs.
it.skipIf(process.platform === "win32")("lists names as the user's language has them", () => {
  const program = `
    import { compareFileBrowserEntries } from ${JSON.stringify(import.meta.resolve("./fileBrowserEntries.ts"))};
    const entries = ["Öl.wav", "Zither.wav", "Oboe.wav"].map((name) => ({ name, relPath: name, kind: "audio" }));
    console.log(entries.sort(compareFileBrowserEntries).map(({ name }) => name).join());`;
  const env = { ...process.env, LC_ALL: "sv_SE.UTF-8" };
  const names = execFileSync(process.execPath, ["--input-type=module", "--eval", program], { env, encoding: "utf8" });
  // English order would put Öl.wav between the other two.
  expect(names).toBe("Oboe.wav,Zither.wav,Öl.wav\n");
});
