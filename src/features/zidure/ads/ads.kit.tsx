import { PublicEcho } from "#records/zidure/public-echo.ts";
import kit from "#ui/kit/kit.module.css";
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { BookingCard } from "./bookings-list.tsx";
import { Broadcast } from "./broadcast.ts";
import { BroadcastBooking } from "./broadcast-booking.ts";
import { BroadcastTile } from "./broadcast-tile.tsx";
import { showBroadcastSheet, showBusinessPortalSheet } from "./show-sheets.ts";

const shop = { id: "shop", handle: "shop", title: "The shop", kind: "voice", pav: "paw:0" };

const broadcast = Broadcast.fromJson({
  id: "bread",
  pn: "AbCdEfGhIjKl",
  body: "Fresh bread, every morning from six.",
  echo: shop,
  broadcast: { id: "bread", by: "The shop at the corner", until: 9_999_999_999, kind: "topic", ctx: "food" },
});

const booking = {
  id: "one",
  post: "bread",
  kind: "topic",
  ctx: "food",
  words: "Fresh bread, every morning from six.",
  from: 1_800_000_000,
  until: 1_800_600_000,
  ceiling: 500,
};
const bookings = [
  { status: "draft" },
  { status: "signed" },
  { status: "live", reach: 120 },
  { status: "ended", note: "by_business", refunded: 500 },
].flatMap((state) => BroadcastBooking.fromJson({ ...booking, ...state, id: state.status }) ?? []);

export function AdvertisedPosts() {
  return <div className={kit.columns}>{broadcast && <BroadcastTile broadcast={broadcast} />}</div>;
}

export function Bookings() {
  return (
    <div className={kit.columns}>
      {bookings.map((booking) => (
        <BookingCard key={booking.id} booking={booking} floor={10} working={false} onAct={() => {}} />
      ))}
    </div>
  );
}

export function AdsSheets() {
  const here = usePlace();
  const own = () => here.app.zidure.profile.myVoice ?? PublicEcho.fromJson(shop);
  return (
    <Openers
      of={{
        "Zidure Ads": () => showBusinessPortalSheet(here, own()),
        "About a Broadcast": () => broadcast && showBroadcastSheet(here, broadcast),
      }}
    />
  );
}
