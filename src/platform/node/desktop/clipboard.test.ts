/*
 * Checks which paths Clipboard.files() reports, whether they come from a program that prints what
 * was copied or from the selection of an X display. The program's output is set beforehand through
 * homeWith, while the tests for X listen on a free local port and pass it on in DISPLAY. What
 * names no local file, or can't be asked for, has to give an empty list and no error.
 */
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { createClient, createServer as createDisplay } from "x11";
import { homeWith } from "#test/home-with.ts";
import { linux } from "../systems/linux.ts";
import { mac } from "../systems/mac.ts";
import type { System } from "../systems/system.ts";
import { windows } from "../systems/windows.ts";
import { Clipboard } from "./clipboard.ts";
import { Machine } from "./machine.ts";

/**
 * Only two of these lines give a path on Linux. fileURLToPath throws on the comment, the web link,
 * the link with a host and the empty piece after the last line break, and pathOf turns each
 * failure into nothing.
 */
const copied = "# Two files\r\nfile:///home/a%20b.txt\r\nhttps://a.org/c\r\nfile://a.org/d\r\nfile:///e\r\n";

test.each<[string, System, string, string, string[]]>([
  ["Wayland", linux, "wl-paste", copied, ["/home/a b.txt", "/e"]],
  ["macOS", mac, "osascript", '["/Users/a\\nb.txt"]\n', ["/Users/a\nb.txt"]],
  ["Windows", windows, "powershell", "C:\\a b.txt\r\nC:\\é\r\n", ["C:\\a b.txt", "C:\\é"]],
  ["Windows with a text", windows, "powershell", "", []],
])("the files that were copied are known on %s", async (_, system, program, answer, paths) => {
  const { answer: prints, desktop } = await homeWith(system, [program]);
  await prints(program, answer);
  expect(await new Clipboard(desktop.machine).files()).toEqual(paths);
});

test("the files that were copied are known on X, where a text is no file", async () => {
  const display = createDisplay();
  const server = createServer((socket) => display.addClientStream(socket)).listen(0, "127.0.0.1");
  await once(server, "listening");
  // Display N of X listens on TCP port 6000 + N, so port 40123 becomes display 34123.
  const DISPLAY = `127.0.0.1:${(server.address() as AddressInfo).port - 6000}`;
  const clipboard = new Clipboard(new Machine({ DISPLAY }));
  expect(await clipboard.files()).toEqual([]);

  const { client, screen } = await promisify(createClient)({ display: DISPLAY, shm: false });
  onTestFinished(() => {
    client.terminate();
    server.close();
  });
  const atom = (name: string) => promisify(client.InternAtom).call(client, false, name);
  let offered = await atom("UTF8_STRING");
  client.on("event", ({ property, requestor, selection, target, time }) => {
    // Property 0 refuses the request. While only UTF8_STRING is offered, a request for
    // text/uri-list ends this way.
    const given = target === offered ? property : 0;
    // The data must be in place before SelectionNotify is sent, since the requestor fetches it on
    // that event.
    if (given) client.ChangeProperty(0, requestor, given, target, 8, copied);
    const answer = { name: "SelectionNotify", property: given, requestor, selection, target, time };
    client.SendEvent(requestor, false, 0, answer);
  });
  const window = client.AllocID();
  client.CreateWindow(window, screen[0].root, 0, 0, 1, 1);
  client.SetSelectionOwner(window, await atom("CLIPBOARD"));
  expect(await clipboard.files()).toEqual([]);
  offered = await atom("text/uri-list");
  expect(await clipboard.files()).toEqual(["/home/a b.txt", "/e"]);
});

test("a display that lets nobody in has copied nothing", async () => {
  // Its refusal, without a reason.
  const refusal = Buffer.of(0, 0, 11, 0, 0, 0, 0, 0);
  const server = createServer((socket) => socket.end(refusal)).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const DISPLAY = `127.0.0.1:${(server.address() as AddressInfo).port - 6000}`;
  expect(await new Clipboard(new Machine({ DISPLAY })).files()).toEqual([]);
});
