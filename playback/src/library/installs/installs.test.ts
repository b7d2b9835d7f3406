/*
 * Drives the install service inside a real browser page and checks it from outside, by the records
 * it keeps, the requests it sends and the files in the cache. Functions given to page.evaluate run
 * in the page, where library is a global, so they see none of the test's variables, and only plain
 * values come back. The first group talks to a service program started for it. The second answers
 * each request itself, from a list of three instruments with three files each. One browser serves
 * all tests, and each test closes the context it worked in.
 */
import { type ServiceProgram, startServiceProgram, stopServiceProgram } from "@corvane/page/api/service/testing";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, it, vi } from "vitest";
import { type LibraryBrowser, openLibraryBrowser } from "../testing/openLibraryPage.ts";

let browser: LibraryBrowser;
beforeAll(async () => {
  browser = await openLibraryBrowser();
});
afterAll(() => browser.close());

/**
 * The records are read from memory without waiting, so a page that has just opened has to load the
 * stored ones first.
 */
const recordsOf = (page: Page) =>
  page.evaluate(async () => {
    await library.instrumentInstallService.hydrate();
    return library.instrumentInstallService.getAllInstallRecords();
  });

describe("with the instruments of the hosted service", () => {
  let service: ServiceProgram;
  beforeAll(async () => {
    service = await startServiceProgram();
    await fetch(`${service.url}/instruments/manifest.json`);
  });
  afterAll(() => stopServiceProgram(service));

  // Given the context of an earlier page, the new page finds what that one had stored. Without
  // one, nothing is shared with it.
  const open = async (context?: Parameters<LibraryBrowser["open"]>[1]) => {
    const page = await browser.open(`${service.url}/instruments/`, context);
    // These the service plays first, which takes it a minute.
    await page.route(/og-multisampled|rendered/, (route) =>
      route.fulfill({ body: "RIFF", headers: { "access-control-allow-origin": "*" } }),
    );
    return page;
  };

  it("installs the starter pack by itself, goes on after it was closed, and plays without a network", async () => {
    const first = await open();
    const assignable = await first.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      // The listener has to be there before seeding begins. seedStarterPackIfNeeded answers as
      // soon as the downloads are lined up, so only a notification tells how far they have come.
      const installing = new Promise<void>((resolve) =>
        installs.subscribe(() => {
          // FeltPiano is seventh in the pack and the queue works one at a time, so at this moment
          // the six before it have ended. With fetch replaced, this download can never end.
          if (installs.getStatus("FeltPiano") !== "installing") return;
          // The page is closed before it has come.
          globalThis.fetch = () => new Promise(() => {});
          resolve();
        }),
      );
      await installs.seedStarterPackIfNeeded();
      await installing;
      return installs.getAssignablePresetIds();
    });
    // One example for each source of assignable presets: FeltPiano is being downloaded, WidePluck
    // still waits in the queue, and the sine wave needs no files.
    expect(assignable).toEqual(expect.arrayContaining(["FeltPiano:default", "WidePluck:default", "Sine Wave"]));
    const context = first.context();
    await first.close();

    const second = await open(context);
    // The interrupted FeltPiano has left no record behind. The order is that of the names and not
    // of the downloads, in which ElectronicDrumsKit came second.
    expect((await recordsOf(second)).map(({ instrumentId, status }) => [instrumentId, status])).toEqual([
      ["AcousticDrumKit", "installed"],
      ["AcousticGuitar", "installed"],
      ["BassGuitar", "installed"],
      ["ElectricGuitar", "installed"],
      ["ElectricPiano", "installed"],
      ["ElectronicDrumsKit", "installed"],
    ]);
    const queue = await second.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      await installs.seedStarterPackIfNeeded();
      // What the song plays comes next.
      installs.hastenStarterPack(["Lofi"]);
      // This is a copy, so it still shows the order at this moment after the queue has been worked
      // off.
      const waiting = installs.getStarterPackQueue();
      await new Promise<void>((resolve) =>
        installs.subscribe(() => {
          // The queue notifies after each instrument, and clears its running state before the last
          // notification, so that one resolves the promise.
          if (!installs.isStarterPackDownloading()) resolve();
        }),
      );
      return waiting;
    });
    // Seven of the thirteen were left. FeltPiano stays in front because its download has already
    // begun, Lofi moves up from third place to second, and the others keep their order.
    expect(queue).toEqual(["FeltPiano", "Lofi", "GrandPiano", "SquareSaw", "StringEnsemble2", "WidePad", "WidePluck"]);
    const records = await recordsOf(second);
    expect(records.map(({ status }) => status)).toEqual(Array(13).fill("installed"));
    // The size agrees with the summary: 15,050,738 bytes divided by 1,048,576 are about 14.35,
    // shown as 14.4 MB. The sample count of the record is not the 902 of the summary, since
    // installableSamplePaths lists a path once however many entries name it.
    expect(records.find(({ instrumentId }) => instrumentId === "GrandPiano")).toMatchObject({
      bytesStored: 15_050_738,
      sampleCount: 144,
      presetSourceMetadata: {
        "GrandPiano:default": { summary: "Piano · 902 samples · C0–C8 · 44.1 kHz · Mono · 14.4 MB" },
      },
    });
    const countSamples = async () => {
      const { instruments } = (await library.instrumentInstallService.getCatalogSnapshot())!;
      return instruments.find(({ id }) => id === "AcousticDrumKit")?.sampleCount;
    };
    expect(await second.evaluate(countSamples)).toBe(11);
    await second.close();

    // From here on, whatever the third page plays has to come from what the first two have stored
    // in this context.
    await context.setOffline(true);
    const third = await open(context);
    const played = await third.evaluate(async () => {
      const { instrumentInstallService: installs, instrumentLibrary } = library;
      await installs.hydrate();
      await installs.verifyDownloadedInstalls();
      await installs.seedStarterPackIfNeeded();
      // With all thirteen installed, seeding lines nothing up, and so no download is running.
      const isDownloading = installs.isStarterPackDownloading();
      await instrumentLibrary.loadInstrument("GrandPiano");
      const { url } = instrumentLibrary.getSamples("GrandPiano")[0];
      const { duration } = await library.fetchInstalledSampleBuffer("GrandPiano", url);
      return { isDownloading, duration, failure: library.getLastManifestFailure()?.reason };
    });
    // The failure shows that the library's list was asked for and didn't come, which must not cost
    // any instrument its installed state. The duration may differ from 12.2 seconds by less than
    // 0.05.
    expect(played).toEqual({ isDownloading: false, duration: expect.closeTo(12.2, 1), failure: "network_error" });
    expect((await recordsOf(third)).map(({ status }) => status)).toEqual(Array(13).fill("installed"));
    await context.close();
  });

  it("removes an instrument's files, but none that another one plays too", async () => {
    const page = await open();
    const left = await page.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      const files = async () => (await (await caches.open("ravo-instruments-cache")).keys()).length;
      await installs.install("StringEnsemble2");
      await installs.install("ElectricGuitar");
      // The count covers both instruments that stay, and is what the cache must come back to.
      const alone = await files();
      await installs.install("StarTheme");
      await installs.uninstall("StarTheme");
      // Zero means that nothing of StarTheme was left over and nothing of the other two was lost.
      // The check that follows confirms that both still have their files.
      const shared = (await files()) - alone;
      await installs.verifyDownloadedInstalls();
      const statuses = installs.getAllInstallRecords().map(({ status }) => status);
      await installs.uninstallAllDownloaded();
      return [shared, statuses, await files(), installs.getAllInstallRecords().length];
    });
    // After everything was removed, neither files nor records remain.
    expect(left).toEqual([0, ["installed", "installed"], 0, 0]);
    await page.context().close();
  });
});

describe("with a library of one's own", () => {
  const BASE = "http://library.test/instruments/";
  // Names that an address could misread. A bare # would begin a fragment, so it has to be sent as
  // %23. The second name is escaped already and must go out as it stands, not as C%25235. The
  // percent sign in the third begins no escape, and so becomes %25.
  const PATHS = ["Odd/C#4 & more+.wav", "Odd/C%235.wav", "Odd/50%.wav"];

  /** Answers a file when the test lets it, with what the test wants. */
  async function open(answer: (file: string, request: number) => Promise<number> | number) {
    const page = await browser.open(BASE);
    // Only sample files are noted here, in the order of their requests, and not the list of
    // instruments.
    const asked: string[] = [];
    const headers = { "access-control-allow-origin": "*" };
    await page.route(`${BASE}**`, async (route) => {
      const file = route.request().url().slice(BASE.length);
      if (file.startsWith("manifest.json")) {
        // Each instrument gets the same three names in a folder of its own, such as Even/50%.wav,
        // so no file is shared between them.
        const instruments = ["Odd", "Even", "Prime"].map((id) => ({
          id,
          samples: PATHS.map((path, index) => ({ path: path.replace("Odd", id), midiNote: 60 + index })),
        }));
        return route.fulfill({ headers, json: { version: 4, instruments } });
      }
      asked.push(file);
      // The file was noted just before, so its first request counts as 1.
      const status = await answer(file, asked.filter((each) => each === file).length);
      // The page may have given the request up while the answer was held back, and answering it
      // then fails. The body has five bytes, which makes 15 for a whole instrument.
      await route.fulfill({ headers, status, body: "12345" }).catch(() => {});
    });
    return { page, asked };
  }

  it("asks for files by their names, whatever is in them, and again for those that fail", async () => {
    // The third file fails twice and comes at the third request, so one install has to ask for it
    // three times.
    const { page, asked } = await open((file, request) => (file.includes("50") && request < 3 ? 503 : 200));
    const [record, served] = await page.evaluate(async (paths) => {
      const { instrumentInstallService: installs } = library;
      await installs.install("Odd");
      const record = installs.getInstallRecord("Odd");
      // As they lie in the library, and as addresses have them.
      const forms = [...paths, "Odd/C%234%20%26%20more%2B.wav"];
      const files = await Promise.all(forms.map((path) => installs.fetchInstalledSample("Odd", path)));
      return [record, files.map(({ ok }) => ok)] as const;
    }, PATHS);
    expect(record).toMatchObject({ status: "installed", bytesStored: 15, sampleCount: 3 });
    expect(served).toEqual([true, true, true, true]);
    const fifty = "Odd/50%25.wav";
    // The files have no fixed order of arrival, so the requests are sorted before they are
    // compared.
    expect(asked.toSorted()).toEqual([fifty, fifty, fifty, "Odd/C%234%20%26%20more%2B.wav", "Odd/C%235.wav"]);
    await page.context().close();
  });

  it("says which files an install failed for, and repairs one whose files have gone", async () => {
    let status = 404;
    // The status is read at each request, so changing the variable later changes the answers of
    // the page that is already open.
    const { page, asked } = await open((file) => (file.includes("50") ? status : 200));
    const failed = await page.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      const message = await installs.install("Odd").catch((error: Error) => error.message);
      return [message, installs.getInstallRecord("Odd")?.status, installs.getInstallRecord("Odd")?.error];
    });
    // The same text reaches the caller as an error and stays in the record. It names the file as
    // the library lists it, not in its escaped form.
    const message = `Failed to prefetch 1/3 samples for Odd: ${BASE}Odd/50%.wav (Failed to fetch ${BASE}Odd/50%.wav: 404)`;
    expect(failed).toEqual([message, "failed", message]);

    status = 200;
    // Emptied in place, because the route goes on writing to this same array.
    asked.length = 0;
    const repaired = await page.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      // Two files are still in the cache from the failed attempt, so only the third is asked for.
      await installs.install("Odd");
      const cache = await caches.open("ravo-instruments-cache");
      await cache.delete((await cache.keys())[0]);
      await installs.verifyDownloadedInstalls();
      const { status, error } = installs.getInstallRecord("Odd")!;
      // An instrument that needs repair serves no files at all, whichever of them has gone.
      const refusal = await installs
        .fetchInstalledSample("Odd", "Odd/C%235.wav")
        .catch((reason: Error) => reason.message);
      // Even a forced download takes what the cache still has: it asks for the one missing file,
      // yet the record counts all 15 bytes.
      await installs.install("Odd", { forceDownload: true });
      return [status, error, refusal, installs.getInstallRecord("Odd")?.bytesStored];
    });
    expect(repaired).toEqual(["needs_repair", "Cached samples are missing", "Instrument not installed: Odd", 15]);
    // The one that had failed, and the one that had gone.
    expect(asked).toHaveLength(2);
    await page.context().close();
  });

  it("says that the disk is full as the system does", async () => {
    const { page } = await open(() => 200);
    const session = await page.context().newCDPSession(page);
    const { origin } = new URL(page.url());
    // With room for a single byte, none of the three files can be stored, although each of them
    // arrives.
    await session.send("Storage.overrideQuotaForOrigin", { origin, quotaSize: 1 });
    const message = await page.evaluate(() =>
      library.instrumentInstallService.install("Odd").catch((error: Error) => error.message),
    );
    expect(message).toMatch(/^ENOSPC: Failed to prefetch 3\/3 samples/);
    await page.context().close();
  });

  it("lists the library also while the browser opens no store, as on a full disk, and then what is installed", async () => {
    const { page } = await open(() => 200);
    const seen = await page.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      const { open } = IDBFactory.prototype;
      // Replaced on the prototype, so that the page's own indexedDB object uses it as well.
      IDBFactory.prototype.open = () => {
        throw new DOMException("Internal error opening backing store for indexedDB.open.", "UnknownError");
      };
      const list = async () => (await installs.getCatalogSnapshot())?.instruments.map(({ id }) => id);
      // The list comes without the store, but the records don't count as loaded, so a later call
      // can try again.
      const without = [await list(), installs.isHydrated()];
      IDBFactory.prototype.open = open;
      // The elements are evaluated in order. The second listing has to end before isHydrated is
      // asked, because it is what loads the records.
      return [...without, await list(), installs.isHydrated()];
    });
    const all = ["Odd", "Even", "Prime"];
    expect(seen).toEqual([all, false, all, true]);
    await page.context().close();
  });

  it("gives a download up when the library falls silent, so that it can be tried again", async () => {
    // A promise that never settles stands for a library that has accepted the request and then
    // says nothing.
    let answer: Promise<number> | number = new Promise<number>(() => {});
    const { page, asked } = await open((file) => (file.includes("50") ? answer : 200));
    await page.clock.install();
    const install = () =>
      page.evaluate(async () => {
        const { instrumentInstallService: installs } = library;
        const message = await installs.install("Odd").catch((error: Error) => error.message);
        return [message, installs.getStatus("Odd")];
      });
    const silent = install();
    // All three requests have to be out before the clock moves on, or the time could pass before
    // the download waits for an answer.
    await vi.waitFor(() => expect(asked).toHaveLength(PATHS.length));
    await page.clock.runFor(125_000);
    expect(await silent).toEqual(["The instrument library has stopped answering", "failed"]);
    answer = 200;
    // The failed attempt must not stand in the way of the next one, which resolves without a
    // value.
    expect(await install()).toEqual([undefined, "installed"]);
    await page.context().close();
  });

  it("lets an instrument wait for its turn as long as the library answers", async () => {
    let release = () => {};
    let held: Promise<number>;
    // Begins a new wait, and makes release end that one and no longer the one before.
    const hold = () => {
      held = new Promise((resolve) => {
        release = () => resolve(200);
      });
    };
    hold();
    const { page, asked } = await open(() => held);
    await page.clock.install();
    const outcome = page.evaluate(() =>
      Promise.all(
        ["Odd", "Even", "Prime"].map((id) =>
          library.instrumentInstallService.install(id).then(
            () => "installed",
            (error: Error) => error.message,
          ),
        ),
      ),
    );
    // Each turn lasts 70 seconds. Prime has waited 140 when its own turn comes, longer than the
    // 125 that make a silent library fail in the test before, but answers came in between.
    for (const turn of [1, 2, 3]) {
      await vi.waitFor(() => expect(asked).toHaveLength(turn * PATHS.length));
      await page.clock.runFor(70_000);
      // The order matters. This turn's release is kept before hold replaces it, and the new wait
      // is in place before the answer goes out, so that the next instrument's requests are held in
      // their turn.
      const answer = release;
      hold();
      answer();
    }
    expect(await outcome).toEqual(["installed", "installed", "installed"]);
    await page.context().close();
  });

  it("downloads once for all who want it, and stops only when nobody does any more", async () => {
    let release = () => {};
    const held = new Promise<number>((resolve) => {
      release = () => resolve(200);
    });
    const { page, asked } = await open(() => held);
    const outcome = page.evaluate(async () => {
      const { instrumentInstallService: installs } = library;
      const messageOf = (error: Error) => `${error.name}: ${error.message}`;
      const statuses: string[] = [];
      installs.subscribe(() => statuses.push(installs.getStatus("Odd")));
      const start = async (signal?: AbortSignal) => {
        // Both outcomes become text, so a cancelled install leaves no unhandled rejection while
        // the others are still being awaited.
        const result = installs.install("Odd", { signal }).then(() => "installed", messageOf);
        while (installs.getStatus("Odd") !== "installing") await new Promise((resolve) => setTimeout(resolve));
        await new Promise((resolve) => setTimeout(resolve, 50));
        // Wrapped in an object, because an async function that returned the promise itself would
        // wait for the install to end.
        return { result };
      };

      const only = new AbortController();
      const cancelled = await start(only.signal);
      only.abort();
      // The only one who wanted it has gone, and the record goes at once, without waiting for the
      // requests to end.
      const afterCancel = installs.getAllInstallRecords().length;
      // The next one begins while the first still ends.
      const one = new AbortController();
      const [first, second] = [await start(one.signal), await start()];
      one.abort();
      // The first caller is refused while the files are still held back, and the status stays at
      // installing for the sake of the second.
      const results = [await cancelled.result, await first.result, installs.getStatus("Odd")];
      // The answers are held in the test's own process, which the page can't reach except by a
      // message like this.
      console.log("release");
      // The set keeps each status where it first occurred, so the second round of installing
      // doesn't show.
      return [afterCancel, ...results, await second.result, [...new Set(statuses)]];
    });
    await page.waitForEvent("console", (message) => message.text() === "release");
    release();
    expect(await outcome).toEqual([
      0,
      "AbortError: Install aborted",
      "AbortError: Install aborted",
      "installing",
      "installed",
      ["installing", "not_installed", "installed"],
    ]);
    // The first one may have been stopped before it asked for anything.
    expect(asked.length).toBeLessThanOrEqual(2 * PATHS.length);
    await page.context().close();
  });
});
