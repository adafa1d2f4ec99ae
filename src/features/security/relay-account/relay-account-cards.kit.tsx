import kit from "#ui/kit/kit.module.css";
import { NewAccountCard, UnknownAccountCard } from "./relay-account-cards.tsx";

export function AccountAtItsRelay() {
  return (
    <div className={kit.columns}>
      <UnknownAccountCard />
      <NewAccountCard />
    </div>
  );
}
