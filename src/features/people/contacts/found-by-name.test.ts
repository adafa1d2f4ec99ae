/*
 * Checks the order of `foundByName` with a table of typed texts, names as given, and names as
 * found, joined by commas.
 */
import { expect, test } from "vitest";
import { foundByName } from "./found-by-name.ts";

test("Enter takes whoever is called what was typed, and a stranger of that name last", () => {
  const stranger = ":anna (0a1b2c)";
  const search = (typed: string, ...names: string[]) =>
    foundByName(names, typed, (name) => ({ name, waits: name === stranger })).join();
  // For "team", "::Team" has place 0, "::Old team" and "::Teams" have 1, and "::steam club" has 2.
  // Equal places keep the order given. For "jose", ":José" matches without its accent alone, and
  // so follows ":Josefa".
  const cases = [
    ["team", ["::steam club", "::Old team", "::Teams", "::Team"], "::Team,::Old team,::Teams,::steam club"],
    [
      " Anna ",
      [stranger, ":Joanna", ":Anna Meier", ":anna (ff0099)"],
      `:anna (ff0099),:Anna Meier,:Joanna,${stranger}`,
    ],
    [":anna", [":annabel", "::anna", ":Anna"], "::anna,:Anna,:annabel"],
    ["o’br", [":Cobra", ":Eve O’Brien"], ":Eve O’Brien"],
    ["work", [":Network", ":Dan (work)"], ":Dan (work),:Network"],
    ["मीरा", [":समीरा", ":मीरा जी"], ":मीरा जी,:समीरा"],
    ["jose", [":José", ":Josefa", ":Jose"], ":Jose,:Josefa,:José"],
    ["josé", [":Jose", ":Marie-José"], ":Marie-José,:Jose"],
    ["मर", [":मीरा"], ""],
    ["", [stranger, ":Bea"], `${stranger},:Bea`],
  ] as const;
  for (const [typed, names, found] of cases) expect(search(typed, ...names)).toBe(found);
});
