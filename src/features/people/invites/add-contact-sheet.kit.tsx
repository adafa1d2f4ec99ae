import { Openers } from "#ui/kit/openers.tsx";
import { PopupSheets, usePlace } from "#ui/over/place-scope.tsx";
import { showAddContactSheet } from "./show-add-contact.ts";

export function AddContact() {
  return (
    <>
      <Opener name="Add somebody" />
      <PopupSheets>
        <Opener name="Add somebody in a wide window" />
      </PopupSheets>
    </>
  );
}

function Opener({ name }: { name: string }) {
  const here = usePlace();
  return <Openers of={{ [name]: () => showAddContactSheet(here) }} />;
}
