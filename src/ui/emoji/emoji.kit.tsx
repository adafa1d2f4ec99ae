/*
 * Shows the reaction buttons and an opener for the full picker. The chosen chip is kept in local
 * state, and the plus buttons do nothing when tapped.
 */
import { useState } from "react";
import kit from "../kit/kit.module.css";
import { Openers } from "../kit/openers.tsx";
import { usePlace } from "../over/place-scope.tsx";
import { showFullEmojiPicker } from "./emoji-sheet.ts";
import { ReactionChip, ReactionPlus } from "./reaction-buttons.tsx";

export function Reactions() {
  const here = usePlace();
  const [chosen, choose] = useState("🔥");
  return (
    <>
      <div className={kit.row}>
        {["🔥", "👏", "🥹", "👩🏽‍🚀"].map((emoji) => (
          <ReactionChip key={emoji} emoji={emoji} chosen={emoji === chosen} onTap={() => choose(emoji)} />
        ))}
        <ReactionPlus onTap={() => {}} />
        <ReactionPlus compact onTap={() => {}} />
      </div>
      <Openers of={{ "Any emoji": () => showFullEmojiPicker(here) }} />
    </>
  );
}
