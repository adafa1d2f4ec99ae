/*
 * Offers a button that opens the sheet for adding somebody over the current place.
 */
import { Openers } from "#ui/kit/openers.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showAddContactSheet } from "./show-add-contact.ts";

export function AddContact() {
  const here = usePlace();
  return <Openers of={{ "Add somebody": () => showAddContactSheet(here) }} />;
}
