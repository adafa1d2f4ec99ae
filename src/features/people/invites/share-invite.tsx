import { webOriginOf } from "#build";
import type { AppState } from "#core/hall.ts";
import { isThisComputer } from "#net/address.ts";
import { logError } from "#platform/log-error.ts";
import { paintVelmuraQr } from "#ui/elements/codes/qr-code.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Pen } from "#ui/theme/painting.tsx";
import { inviteUri, inviteWebUri, type VelmuraInvite } from "./invite-link.ts";
import { pairingInk } from "./my-qr.tsx";

const side = 768;
const margin = 64;

/** Hands the user's invite to another program. Where none can be given it, its link is copied. */
export async function shareInvite(here: Place): Promise<void> {
  const { invites, program } = here.app;
  const { can, desk } = program.platform;
  const invite = invites.myInvite();
  if (!invite) return;
  const link = linkOf(here.app, invite);
  if (!can.share) {
    await desk.copy(link);
    const next = "Link copied. Send it to a friend: their chat appears here as soon as they write.";
    return showVelmuraSnack(here, next, { kind: "success" });
  }
  const picture = await pictureOf(inviteUri(invite)).catch((error) => {
    logError(here.app.log, "invite_picture", error);
    return undefined;
  });
  await desk.share({
    title: "Add me on Velmura",
    text: `Add me on Velmura — scan this QR from the app (Add :Handle → Scan a code) or tap the link:\n${link}`,
    ...(picture && { picture: { name: "velmura_invite.png", png: picture } }),
  });
}

/**
 * The link of an invite. It leads to the website, or else to the account's relay. A relay on this computer has no page that others could
 * open.
 */
function linkOf({ connection, program }: AppState, invite: VelmuraInvite): string {
  const { host, hostname } = new URL(webOriginOf({ ...program.build, relay: connection.relayUrl }));
  return isThisComputer(hostname) ? inviteUri(invite) : inviteWebUri(invite, host);
}

async function pictureOf(uri: string): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(side, side);
  const pen = canvas.getContext("2d") as unknown as Pen;
  pen.fillStyle = "white";
  pen.fillRect(0, 0, side, side);
  pen.translate(margin, margin);
  paintVelmuraQr(pen, side - 2 * margin, uri, pairingInk);
  const png = await canvas.convertToBlob({ type: "image/png" });
  return new Uint8Array(await png.arrayBuffer());
}
