/*
 * Sets out the three cards about an account and its relay together for the kit.
 */
import kit from "#ui/kit/kit.module.css";
import { NewAccountCard, OtherRelayCard, UnknownAccountCard } from "./relay-account-cards.tsx";

export function AccountAtItsRelay() {
  return (
    <div className={kit.columns}>
      <UnknownAccountCard />
      <NewAccountCard />
      <OtherRelayCard />
    </div>
  );
}
