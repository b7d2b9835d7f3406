import { createHash, randomBytes, timingSafeEqual } from "node:crypto";

export const newSecret = (): string => randomBytes(32).toString("base64url");

/** Enough for secrets that are random and long: nobody can guess what they were made of. */
export const hashOf = (secret: string): string => createHash("sha256").update(secret).digest("hex");

/** Takes the same time wherever the two differ. */
export const isSameSecret = (given: string, expected: string): boolean =>
  timingSafeEqual(Buffer.from(hashOf(given)), Buffer.from(hashOf(expected)));
