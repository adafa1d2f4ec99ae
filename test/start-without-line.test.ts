import { expect, test, vi } from "vitest";
import { atHome, inWindow } from "./at-home.ts";
import { emptyFolder } from "./folder.ts";
import { goToSettings } from "./in-settings.ts";
import { startRelay } from "./relay.ts";
import { launched } from "./window.ts";
import { Wire } from "./wire.ts";
import { toPublicSide } from "./zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("after a start without a line, nothing is said to be missing that nobody could be asked for", async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const wire = new Wire(relay.url);
  const url = { value: await wire.url() };
  const { page } = await atHome({ width: 1440, height: 900 }, Object.create(relay, { url }));
  await toPublicSide(page, "ana");
  const id = await inWindow(page, async ({ devices, zidure }) => {
    await devices.setDeviceApproval(true);
    const look = { title: "Sea people", blurb: "", rules: "", adult: false, topics: ["nature"] };
    const terms = { ...look, handle: "sea_people", hidden: true, prices: {} };
    const { id = "" } = await zidure.communities.settings.createCommunity(terms);
    await zidure.v4Document.saved();
    return id;
  });
  wire.refuse();
  await page.reload();
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());

  const unread = page.getByText("Could not load", { exact: true });
  await inWindow(page, ({ home }) => home.show(2));
  await page.getByTestId("v4-rail-4").click();
  await unread.waitFor();
  expect(await page.getByText("Hidden until your first post").count()).toBe(0);
  await page.screenshot({ path: "test-results/profile-unread.png" });
  await page.getByTestId("v4-rail-5").click();
  await unread.waitFor();
  await page.screenshot({ path: "test-results/communities-unread.png" });
  await page.getByTestId(`v4-side-${id}`).click();
  await page.getByRole("button", { name: "Conductor Tools" }).click();
  await page.getByTestId("v4-tools-requests").getByRole("button").click();
  await page.getByRole("heading", { name: "Requests" }).waitFor();
  await unread.waitFor();
  await page.screenshot({ path: "test-results/requests-unread.png" });

  await inWindow(page, ({ navigation }) => navigation.goHome());
  await goToSettings(page, "Account", "Linked devices");
  await page.getByText("Your devices show here once Velmura is connected.").waitFor();
  const approval = page.getByRole("switch", { name: "Approve new devices" });
  expect(await approval.count()).toBe(0);
  await page.screenshot({ path: "test-results/devices-unknown.png" });
  wire.mend();
  await approval.waitFor();
});
