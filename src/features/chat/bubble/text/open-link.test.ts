/*
 * Checks that openExternalLink hands the desk nothing but page addresses, and that each failure
 * shows one notice, whether the address was refused or the desk could not open it.
 */
import { expect, test, vi } from "vitest";
import { phones } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { openExternalLink } from "./open-link.ts";

test("only pages are opened, and the user hears of what wasn't", async () => {
  const [{ app }] = await phones(1);
  const open = vi.spyOn(app.program.platform.desk, "open");
  const told = vi.spyOn(app.snacks, "showVelmuraSnack");
  const here = new Place(app);
  for (const address of ["javascript:alert(1)", "file:///etc/passwd", "upi://pay", "--help"])
    await openExternalLink(here, address);
  expect(open).not.toHaveBeenCalled();
  expect(told).toHaveBeenCalledTimes(4);

  told.mockClear();
  // Resolves a single call. The next one reaches the real desk again, which fails here and so
  // leads to the notice counted at the end.
  open.mockResolvedValueOnce();
  await openExternalLink(here, "HTTPS://a.example/a b");
  expect(open).toHaveBeenCalledWith("https://a.example/a%20b");
  expect(told).not.toHaveBeenCalled();
  // Without a window nothing opens.
  await openExternalLink(here, "https://a.example");
  expect(told).toHaveBeenCalledOnce();
});
