/*
 * Supplies the wording for a place in the cloud: its title, its detail line, the setup text and
 * the note for an offer. Where a text names a region, it is worked out from the place's settings,
 * so the title follows when those change. `isCloudHere` chooses between two texts, because a cloud
 * on the same device is lost with it and can't be presented as a separate copy.
 */
import { backupCloudName } from "#build";
import { VelmuraCloud } from "./cloud-names.ts";
import type { PlaceSettings } from "./place.ts";
import type { PlaceKind } from "./place-kind.ts";

/** "Velmura Cloud · Europe" */
export function cloudTitle(settings: PlaceSettings): string {
  return `${backupCloudName} · ${regionName(settings)}`;
}

export function cloudOffer(isCloudHere: boolean, device: string): string {
  return isCloudHere
    ? `For now it lies on this ${device}, and is lost with it. Add another place too.`
    : "Our own storage in your region, not a relay. Kept under a name that is not linked to your account; we cannot open it.";
}

export const cloudKind: PlaceKind = {
  icon: "cloudDone",
  title: cloudTitle,
  detail: () => "Sealed on this device; stored under a name not linked to your account",
  // `preset` has to carry the region already, or the title says Europe. The intro names a region
  // only when the cloud is elsewhere.
  setup: (preset, device, isCloudHere) => ({
    title: cloudTitle(preset),
    intro: isCloudHere
      ? `Your backups are sealed on this ${device} with your 12 words, then kept on ${backupCloudName}. For now that lies on this ${device} too, beside the relay: what happens to the ${device} happens to them, so add another place as well. The name they are kept under is made from your 12 words and is not linked to your account.`
      : `Your backups are sealed on this ${device} with your 12 words, then kept on ${backupCloudName} in ${regionName(preset)}, your own region: our own storage, separate from the relays that carry your messages. The name they are kept under is made from your 12 words and is not linked to your account. We cannot open them, and your 12 words find them again from any ${device}.`,
  }),
};

function regionName(settings: PlaceSettings): string {
  // `regionOf` turns a missing or unknown region into "eu", so `{}` gives "Europe" and only "in"
  // gives "India".
  return VelmuraCloud.regionOf(settings) === "in" ? "India" : "Europe";
}
