import { z } from "zod";

/**
 * Where the hosted backend begins, renews and ends sessions. Each takes a POST with a JSON body and the studio's public
 * key in `BACKEND_KEY_HEADER`; the first two answer a session, and every failure a body with `error` or `message`.
 */
export const SESSION_ROUTES = Object.freeze({
  /** `{ kind: "magiclink", token, email }`, with the one-time code that the user was given. */
  verify: "/auth/verify",
  /** `{ refresh_token }`. Each can be used once: the new session brings the next. */
  refresh: "/auth/refresh",
  /** `{ scope: "local" }`, with the session's access token as bearer. */
  signOut: "/auth/sign-out",
});

export const BACKEND_KEY_HEADER = "X-Ravo-Backend-Key";

/** The signed-in user, as the hosted service knows them. */
export const authUserSchema = z.object({
  id: z.string().min(1),
  email: z.string().optional(),
  isAdmin: z.boolean().optional(),
  /** What the user has told of themselves. */
  user_metadata: z.object({ full_name: z.string().optional(), name: z.string().optional() }).optional(),
});

export const authSessionSchema = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1),
  /** In seconds since 1970. */
  expires_at: z.number().optional(),
  user: authUserSchema,
});

export type AuthUser = z.infer<typeof authUserSchema>;
