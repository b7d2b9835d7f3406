import type { z } from "zod";

/** One route of the hosted service. What it answers has to pass the schema. */
export interface ApiContract<Response = unknown> {
  /** Group and name, as errors and diagnostics call it: "projects.get". */
  readonly id: string;
  readonly method: "GET" | "POST" | "PATCH" | "PUT" | "DELETE";
  /** A segment such as ":projectId" stands for a parameter. */
  readonly route: `/agent/${string}`;
  readonly response: z.ZodType<Response>;
}

export function apiContract<Response>(contract: ApiContract<Response>): ApiContract<Response> {
  return contract;
}

export interface ContractPathOptions {
  params?: Record<string, string>;
  /** Entries without a value aren't sent. */
  query?: Record<string, string | number | undefined>;
}

/** `buildContractPath(apiContracts.chats.list, { query: { projectId } })` */
export function buildContractPath(
  { id, route }: ApiContract,
  { params = {}, query = {} }: ContractPathOptions,
): string {
  const path = route.replace(/:([a-z]+)/gi, (_, name: string) => {
    const value = params[name];
    // Without a name, or with dots that lead up the path, the request would reach another route.
    if (!value || value === "." || value === "..") throw new Error(`${id} needs the ${name} route param`);
    return encodeURIComponent(value);
  });
  const entries = Object.entries(query).filter(([, value]) => value !== undefined && value !== null);
  const text = entries.map(([key, value]) => `${formEncode(key)}=${formEncode(String(value))}`).join("&");
  return text ? `${path}?${text}` : path;
}

const formEncode = (text: string): string => encodeURIComponent(text).replaceAll("%20", "+");
