/*
 * Takes one catalog store through replacing, listing and removing projects, and compares the ids
 * in its three maps after the main steps. The state is carried on from call to call, so an
 * expectation depends on the calls above it.
 */
import { expect, it } from "vitest";
import { composeStoreSlices } from "../store/composeStoreSlices.ts";
import { catalogSlice, catalogStore } from "./catalogSlice.ts";

it("knows the projects and their chats, and forgets a project with its chats", () => {
  composeStoreSlices(catalogSlice).bind();
  const actions = catalogStore.getState();
  const chat = (id: string, projectId: string) => ({
    id,
    projectId,
    title: "",
    userId: "u",
    createdAt: "",
    updatedAt: "",
  });
  const known = () => {
    const { projects, chats, chatsByProject } = catalogStore.getState().catalog;
    return [[...projects.keys()], [...chats.keys()], Object.fromEntries(chatsByProject)];
  };

  const withMore = { id: "p", name: "P", tempo: 120 };
  actions.setCatalogProjects([withMore, { id: "q", name: "Q" }]);
  expect(catalogStore.getState().catalog.projects.get("p")).toEqual({ id: "p", name: "P" });
  actions.setProjectChats("q", [chat("z", "q")]);
  actions.setProjectChats("p", [chat("c", "p")]);
  actions.setProjectChats("p", [chat("b", "p"), chat("a", "p")]);
  // Setting p's chats a second time drops "c" and places "b" and "a" behind "z", which belongs to
  // q and stays.
  expect(known()).toEqual([["p", "q"], ["z", "b", "a"], { q: ["z"], p: ["b", "a"] }]);
  actions.removeCatalogProject("p");
  expect(known()).toEqual([["q"], ["z"], { q: ["z"] }]);
  // Replacing the list leaves chats alone, so z outlives q here.
  actions.setCatalogProjects([]);
  expect(known()).toEqual([[], ["z"], { q: ["z"] }]);
});
