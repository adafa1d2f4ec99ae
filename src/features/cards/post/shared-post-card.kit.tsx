/*
 * Shows the card of a shared post twice with invented content, once with words alone and once as a
 * video with a picture.
 */
import { admitPicture } from "#records/media/picture.ts";
import kit from "#ui/kit/kit.module.css";
import { paintedPicture } from "#ui/kit/sealed-pictures.tsx";
import { useRead } from "#ui/use-read.ts";
import { SharedPostCard } from "./shared-post-card.tsx";

/**
 * The cards need an onTap, but here a click leads nowhere.
 */
const nothing = () => {};
const link = { echoId: "e".repeat(16), postId: "p".repeat(16), video: false, community: false };
const preview = {
  url: "https://velmura.example/p",
  host: "velmura.example",
  title: "@harbourwatch",
  description: "The first ferry of the year left at dawn, with the ice still in the bay.",
};

export function SharedPosts() {
  // The picture is read asynchronously. Until it is there, image is undefined and the second card
  // is drawn without picture and play mark.
  const { value: image } = useRead(async () => admitPicture(await paintedPicture(), "card"), []);
  return (
    <div className={kit.row}>
      <SharedPostCard preview={preview} link={link} onTap={nothing} />
      <SharedPostCard preview={{ ...preview, image }} link={{ ...link, video: true }} onTap={nothing} />
    </div>
  );
}
