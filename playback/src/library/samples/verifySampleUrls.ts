/*
 * Asks for the headers of each sample file in the list and logs a warning for those that can't be
 * had, so that a missing file doesn't make the check itself fail.
 */
import { pageBuildSettings } from "@corvane/page/desktop";
import { pageLogger } from "@corvane/page/log";
import { sampleFileAddress } from "../manifest/instrumentAddresses.ts";
import type { InstrumentSampleEntry } from "../manifest/sampleEntry.ts";

/** For who builds a library: says which of its files are missing, when the page was built to look. */
export async function verifySampleUrls(samples: readonly InstrumentSampleEntry[]): Promise<void> {
  if (!isSampleUrlVerificationEnabled()) return;
  const urls = samples.flatMap(({ url, channelLayout, leftUrl, rightUrl }) =>
    channelLayout === "stereoSplit" ? [url, leftUrl, rightUrl] : [url],
  );
  // The requests go out all at once. A side file that an entry doesn't name is undefined and is
  // dropped here.
  await Promise.all(urls.filter((url) => url !== undefined).map(verify));
}

async function verify(url: string): Promise<void> {
  try {
    const { ok } = await fetch(sampleFileAddress(url), { method: "HEAD" });
    if (!ok) pageLogger.warn(`Sample not found: ${url}`);
  } catch (error) {
    // Caught for each file, since one rejection would end the wait for the others.
    pageLogger.warn(`Failed to verify sample: ${url}`, error);
  }
}

/**
 * Case and outer spaces don't count: " Yes " turns the check on, "enabled" doesn't.
 */
const isSampleUrlVerificationEnabled = (): boolean =>
  ["1", "true", "yes", "on"].includes(pageBuildSettings.sampleUrlVerification.trim().toLowerCase());
