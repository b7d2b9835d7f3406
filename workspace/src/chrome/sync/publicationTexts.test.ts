/*
 * Checks that the offer and the closing notice both deny a backup for a loopback address, and both
 * speak of the cloud for an address elsewhere in the local network.
 */
import { expect, test } from "vitest";
import { publicationTexts } from "./publicationTexts.ts";

test.each([
  ["http://127.0.0.1:28361", /no backup/],
  ["http://localhost:8080/", /no backup/],
  ["https://api.corvane.example", /to the cloud/],
  ["http://192.168.0.7:8080", /to the cloud/],
  ["", /to the cloud/],
])("a copy on the same disk isn't called a backup: %s", (address, text) => {
  const { offer, done } = publicationTexts(address);
  expect([offer, done]).toEqual([expect.stringMatching(text), expect.stringMatching(text)]);
});
