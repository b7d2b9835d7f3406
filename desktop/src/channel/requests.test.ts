/*
 * Runs a real studio and checks the channel from both ends: scripts evaluated in the page make the
 * calls, and handlers registered in this process answer them. All tests share one studio, so a
 * handler registered at the start serves each of them. The cases cover what values survive the
 * crossing, how failures reach the page, large buffers, and the order and removal of listeners.
 */
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { removeTemporaryFolders, startStudio, type TestStudio } from "../testing/startStudio.ts";

afterAll(removeTemporaryFolders);

describe("messages between page and main process", () => {
  let studio: TestStudio;
  beforeAll(async () => {
    studio = await startStudio("<h1>Studio</h1>");
    const { requests } = studio.desktop;
    // The arguments come back as one array, which is why the scripts take the answer apart.
    requests.handle("echo", (_, ...args) => args);
    requests.handle("who", ({ sender }) => sender?.address());
    requests.handle("fail", () => Promise.reject(new Error("Disk full")));
    requests.handleSync("sum", (_, one, other) => Number(one) + Number(other));
    requests.handleSync("refuse", () => {
      throw new Error("Not now");
    });
  });
  afterAll(() => studio.quit());

  it("carries records and bytes both ways, and knows the page", async () => {
    // JSON would lose the undefined field, the byte array, the map and the date, so each is
    // checked by a property that only a faithful copy has.
    const script = `channel.invoke("echo", { a: undefined, b: new Uint8Array([7, 8]) }, new Map([[1, new Date(2)]])).then(
      ([one, two]) => ["a" in one, one.b instanceof Uint8Array, one.b.join(), two.get(1).getTime()])`;
    expect(await studio.evaluate(script)).toEqual([true, true, "7,8", 2]);
    expect(await studio.evaluate(`channel.invoke("who")`)).toBe("testapp://app/");
  });

  it("gives the page a handler's failure, and one for a missing handler", async () => {
    // The async wrapper turns an error thrown by a synchronous call into a rejection, so one catch
    // serves both kinds of call.
    const outcome = (call: string) => studio.evaluate(`(async () => ${call})().catch((error) => error.message)`);
    expect(await outcome(`channel.invoke("fail")`)).toBe("Disk full");
    expect(await outcome(`channel.invoke("nobody")`)).toBe('No handler is registered for "nobody".');
    expect(await outcome(`channel.callSync("refuse")`)).toBe("Not now");
    expect(await outcome(`channel.callSync("sum", 1, 2)`)).toBe(3);
  });

  it("carries large buffers whole", async () => {
    const script = `channel.invoke("echo", new Uint8Array(5e6).fill(3)).then(([answer]) => [answer.length, answer.at(-1)])`;
    expect(await studio.evaluate(script)).toEqual([5e6, 3]);
  });

  it("sends in order, until the listener is taken off", async () => {
    const heard: unknown[] = [];
    const listener = (_: unknown, word: unknown) => void heard.push(word);
    studio.desktop.requests.onMessage("say", listener);
    await studio.evaluate(
      `window.events = []; window.stop = channel.on("tick", (n) => events.push(n)); channel.send("say", "hello")`,
    );
    for (let tick = 0; tick < 3; tick += 1) studio.window.page.send("tick", tick);
    // This call follows "hello" on the same socket, so once it is answered the message has been
    // heard and the listener can be taken off.
    await studio.evaluate(`channel.invoke("echo")`);
    studio.desktop.requests.offMessage("say", listener);
    // Stopping twice must do no harm. "again" is followed by a call too, so it has arrived before
    // the studio's listeners are judged.
    await studio.evaluate(`stop(); stop(); channel.send("say", "again"); channel.invoke("echo")`);
    studio.window.page.send("tick", 3);
    expect(await studio.evaluate(`channel.invoke("echo").then(() => events)`)).toEqual([0, 1, 2]);
    expect(heard).toEqual(["hello"]);
  });
});
