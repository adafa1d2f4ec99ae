import { Family } from "#core/family.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { asOwner, type Refusals } from "./as-owner.ts";
import { BroadcastBooking } from "./broadcast-booking.ts";

export interface BookingsPage {
  readonly err?: string | undefined;
  /** Below so many devices the service doesn't tell how many were reached. */
  readonly floor: number;
  readonly list: BroadcastBooking[];
}

const usualFloor = 10;
const notConductor = "Only the Conductor can confirm a Broadcast.";
const notOpen = "Broadcasts are not open yet.";
const notWaiting = "That booking is no longer waiting.";

const refusals: Refusals = {
  texts: {
    forbidden: notConductor,
    biz_closed: notOpen,
    no_booking: notWaiting,
    not_verified: "Velmura has not verified this as a business.",
  },
  other: (code) => `Could not reach the relay (${code}).`,
};

/** What a business has booked in a browser. It runs only once its owner has confirmed it here. */
export class AdsBookings extends Family {
  async broadcastBookings(echo: PublicEcho): Promise<BookingsPage> {
    const asked = await asOwner(this.app, echo, refusals, ({ api, day, sign }) => {
      const sig = sign(EchoPublicCrypto.broadcastListMessage(echo.id, day));
      return api.broadcasts(echo.id, { day, sig });
    });
    if (asked.err !== undefined) return { err: asked.err, floor: usualFloor, list: [] };
    const { floor, rows } = asked.result;
    return { floor, list: rows.flatMap((row) => BroadcastBooking.fromJson(row) ?? []) };
  }

  /** Signs all the terms that the user has seen. Gives what went wrong, if anything did. */
  async confirmBroadcast(echo: PublicEcho, booking: BroadcastBooking): Promise<string | undefined> {
    const { access, portal } = this.app.zidure;
    if (!portal.canOpenPortal(echo)) return notConductor;
    if (!access.broadcastsOpen) return notOpen;
    if (booking.status !== "draft") return notWaiting;
    const { err } = await asOwner(this.app, echo, refusals, async ({ ask, sign }) => {
      const sig = sign(EchoPublicCrypto.broadcastMessage(echo.id, booking));
      await ask((api, token) => api.broadcastConfirm(echo.id, booking.id, token, sig));
      this.app.log("echo", "broadcast_confirmed");
    });
    return err;
  }

  async discardBroadcast(echo: PublicEcho, { id }: BroadcastBooking): Promise<string | undefined> {
    const asked = await asOwner(this.app, echo, refusals, async ({ api, day, sign }) => {
      const sig = sign(EchoPublicCrypto.broadcastDiscardMessage(echo.id, day, id));
      const gone = await api.broadcastDiscard(echo.id, id, { day, sig });
      this.app.log("echo", "broadcast_discarded", { gone });
      return gone;
    });
    if (asked.err !== undefined) return asked.err;
    return asked.result ? undefined : notWaiting;
  }
}
