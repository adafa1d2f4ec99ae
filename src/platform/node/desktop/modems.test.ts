/*
 * Runs Modems against a system bus whose answers are plain objects in the test. Changing those
 * objects between calls takes one modem from ready, to still starting, to gone.
 */
import { expect, onTestFinished, test } from "vitest";
import { Desktop } from "#test/desktop.ts";
import { emptyFolder } from "#test/folder.ts";
import { Modems } from "./modems.ts";

test("a laptop with a modem knows its own number and its SIM's own network, and any other has no SIM at all", async () => {
  const service = "org.freedesktop.ModemManager1";
  // Kept as one array because `facts` holds the same one: writing to it later changes what the bus
  // reports.
  const state = ["i", 8] as [string, number];
  const facts = [
    ["State", state],
    ["Sim", ["o", "/sim/0"]],
    ["OwnNumbers", ["as", ["+911234567890"]]],
  ];
  const network = [
    ["OperatorCode", ["s", "26201"]],
    ["OperatorName", ["s", "Airway"]],
  ];
  const faces = [
    [`${service}.Modem`, facts],
    [`${service}.Modem.Modem3gpp`, network],
  ];
  const manager = { GetManagedObjects: () => ["a{oa{sa{sv}}}", [["/modem/0", faces]]] as const };
  const desktop = await Desktop.start(await emptyFolder(), {
    system: {
      "org.freedesktop.DBus.ObjectManager": manager,
      [`${service}.Sim`]: { OperatorIdentifier: ["s", "40445"] },
    },
  });
  onTestFinished(() => desktop.stop());
  const modems = new Modems(desktop.machine);
  expect(await modems.present()).toBe(true);
  expect(await modems.simState()).toEqual({ present: true, operator: "40445", country: "" });
  expect((await modems.readSims()).numbers).toEqual([
    { slot: 0, number: "+911234567890", carrier: "Airway" },
  ]);
  // 1 is below the 3 from which a card counts as known, and no failure reason is given, so the
  // answer stays open.
  state[1] = 1;
  expect(await modems.simState(), "the modem is still starting").toBeUndefined();
  desktop.system.services["org.freedesktop.DBus.ObjectManager"] = {};
  expect([await modems.present(), await modems.simState()]).toEqual([false, undefined]);
});
