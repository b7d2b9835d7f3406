/*
 * Tests the lock with real processes, since it depends on what the system does with a socket when
 * its owner ends, is killed or is stopped. `otherInstance` starts a process that tries to take the
 * lock and prints one line as its verdict, "first" or "second, " with the page link it was given.
 * Each test that uses it has a folder of its own, so the instances of one test don't meet those of
 * another.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, utimesSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { type InstanceLock, takeInstanceLock } from "./singleInstance.ts";
import { removeTemporaryFolders, temporaryFolder } from "./testing/startStudio.ts";

afterAll(removeTemporaryFolders);

// Long enough that a socket's full path would not fit.
function folderFor(): string {
  const folder = join(temporaryFolder(), "a".repeat(60), "b".repeat(60));
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Another process that takes the lock and keeps it, or says that it didn't get it. */
function otherInstance(folder: string, args: string[], takesLaunches = true) {
  const module = JSON.stringify(new URL("./singleInstance.ts", import.meta.url).href);
  // The interval keeps the winner alive, because the lock's server is unreferenced and would let
  // the process end. Without `takesLaunches` the callback gives null, which leaves a later launch
  // unanswered.
  const program = `import { takeInstanceLock } from ${module};
    const lock = takeInstanceLock(${JSON.stringify(folder)}, ${JSON.stringify(args)}, () => ${takesLaunches ? "({ pageLink: null })" : null});
    console.log(lock.release ? "first" : "second, " + lock.pageLink);
    if (lock.release) setInterval(() => {}, 1000);`;
  const child = spawn(process.execPath, ["--input-type=module", "--eval", program], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  // The first output settles the verdict. A child that ends without any leaves it pending, and the
  // test runs into its time limit.
  return {
    child,
    verdict: new Promise<string>((resolve) => child.stdout.once("data", (data) => resolve(String(data).trim()))),
  };
}

it("hands a later launch's arguments to the running instance", async () => {
  const folder = folderFor();
  const heard = vi.fn(() => ({ pageLink: "http://studio/?key=1" }));
  const lock = takeInstanceLock(folder, [], heard) as InstanceLock;
  // Letters beyond ASCII, spaces and a query have to arrive unchanged.
  const args = ["/music/søng.corbundle", "--flag", "studio://project/1?a=b c"];
  // Whoever is interrupted while it hands over, or has lost its way, is no launch.
  for (const text of ["", "null\n", '["half', '["whole, but not ended"]']) {
    // The socket is reached by its short name from within the folder, and the working directory is
    // put back at once. None of these texts may reach `heard`: they lack the final newline or,
    // like null, are no array of strings.
    const before = process.cwd();
    process.chdir(folder);
    const stranger = connect("instance").on("error", () => {});
    process.chdir(before);
    stranger.end(text);
    await once(stranger, "close");
  }
  // This process is the running instance, so it must stay free to answer while the other one
  // waits: hence a child that is awaited.
  expect(await otherInstance(folder, args).verdict).toBe("second, http://studio/?key=1");
  expect(heard).toHaveBeenCalledExactlyOnceWith(args);
  lock.release();
  const next = otherInstance(folder, []);
  expect(await next.verdict).toBe("first");
  next.child.kill();
});

it("takes the place of a killed instance, and only one does", async () => {
  const folder = folderFor();
  const killed = otherInstance(folder, []);
  expect(await killed.verdict).toBe("first");
  killed.child.kill("SIGKILL");
  // Until the process is gone its socket still has a listener, and the heirs would find a living
  // instance.
  await new Promise((resolve) => killed.child.once("exit", resolve));
  const heirs = [1, 2, 3, 4].map((heir) => otherInstance(folder, [String(heir)]));
  const verdicts = await Promise.all(heirs.map(({ verdict }) => verdict));
  // They are ended before the check, so that a failure leaves none running.
  for (const { child } of heirs) child.kill();
  // Which heir wins is chance, so the verdicts are sorted. The losers get the winner's answer,
  // whose page link is null.
  expect(verdicts.toSorted()).toEqual(["first", "second, null", "second, null", "second, null"]);
});

it("takes the place of a launch that was killed while it took one, by a clock that was set back since", async () => {
  const folder = folderFor();
  const killed = otherInstance(folder, []);
  await killed.verdict;
  killed.child.kill("SIGKILL");
  await once(killed.child, "exit");
  // The state that a launch leaves when it is killed between making the marker and removing it.
  const marker = join(folder, "instance.clearing");
  mkdirSync(marker);
  // A day ahead, in seconds. The marker's age comes out as about -86,400,000 ms, and only its
  // absolute value is above the limit of 30,000 ms; by the signed age the heir would wait for a
  // day.
  const ahead = Date.now() / 1000 + 24 * 60 * 60;
  utimesSync(marker, ahead, ahead);
  const heir = otherInstance(folder, []);
  expect(await heir.verdict).toBe("first");
  heir.child.kill();
});

it("waits for an instance that is about to end, and then takes its place", async () => {
  const folder = folderFor();
  const ending = otherInstance(folder, [], false);
  expect(await ending.verdict).toBe("first");
  const next = otherInstance(folder, []);
  // Half a second without a verdict counts as waiting; an early "first" or "second" would win the
  // race and fail the test.
  const isWaiting = new Promise((resolve) => setTimeout(resolve, 500, "waiting"));
  expect(await Promise.race([next.verdict, isWaiting])).toBe("waiting");
  ending.child.kill();
  expect(await next.verdict).toBe("first");
  next.child.kill();
});

it.skipIf(process.platform !== "linux")("fails at once in a folder that can't be written to", () => {
  // Also root can't write there.
  expect(() => takeInstanceLock("/sys", [], () => null)).toThrow(/^(EROFS|EPERM|EACCES):.*mkdir/);
});

it("doesn't touch a running instance that is too busy to answer", async () => {
  const folder = folderFor();
  const busy = otherInstance(folder, []);
  expect(await busy.verdict).toBe("first");
  busy.child.kill("SIGSTOP");
  // A stopped process keeps its socket but can't answer within the 300 ms. The launch must then
  // give up with an error, and not clear the socket away as it does for a killed instance.
  expect(() => takeInstanceLock(folder, [], () => null, 300)).toThrow("already running");
  busy.child.kill("SIGCONT");
  // The instance still answers under the same socket, so the failed launch has left it in place.
  expect(await otherInstance(folder, []).verdict).toBe("second, null");
  busy.child.kill();
});
