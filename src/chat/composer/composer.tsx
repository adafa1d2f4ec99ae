import { useLang } from "../../language/lang-scope.tsx";
import { tr } from "../../language/tr.ts";
import { useVisit, useVisitState } from "../visit-scope.tsx";

/** Where the next message is written, with all that is armed for it above. */
export function Composer() {
  const { draft } = useVisitState();
  const text = useVisit(({ draft }) => draft.text);
  return (
    <input
      aria-label={useLang().tx(tr("message_hint"))}
      value={text}
      onChange={({ target }) => draft.type(target.value)}
      onKeyDown={({ key }) => key === "Enter" && draft.send()}
    />
  );
}
