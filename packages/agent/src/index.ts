export * from "./edges/edge.ts";
export * from "./edges/edgeClient.ts";
export * from "./edges/serveEdge.ts";
