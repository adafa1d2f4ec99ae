import { topic } from "../guide.ts";

/** The public side and work accounts. */
export const publicSide = [
  topic(
    "echoes",
    "zidure 7, public side 7, public post 7, public feed 7",
    "Zidure is the public side of Velmura, for posts that anybody can read, apart from your private chats. Its tab asks you to agree to its terms first. There you read Clips, which are short, and Chapters, which are long, and “New post” writes one. Nothing from your chats ever appears there.",
  ),
  topic(
    "voices",
    "at handle 7, public handle 8, public name 7, follower 6",
    "An @handle is your name on the public side, Zidure. You need one to post outside of communities, and can’t change it later. Your :Handle is something else: only the people you write to see it, and those who are given your invite or your card, and nobody can look you up by it.",
  ),
  topic(
    "echo_requests",
    "zidure request 9, message from zidure 9, request from a post 9",
    "Somebody who finds your @handle can ask you for a private chat, if your profile takes message requests. Their note waits under Notifications in Zidure, and until you accept it they learn nothing of your account. Settings → Zidure has the switch, “Take message requests”.",
  ),
  topic(
    "work_accounts",
    "work account 8, organisation 7, organization 7, employer 6, company account 8",
    "A work account belongs to an organisation, which sets rules for it and can remove it. It stands beside your own account, and has chats and twelve words of its own. Click your avatar and choose “Work account” to make an organisation, or to join one by the code that its admin gives you.",
  ),
  topic(
    "resound",
    "resound 8, repost 7, share a post 7",
    "On the public side, Zidure, a post can be reposted under your @handle with the arrows below it. In your private chats you can pass a message on with Forward in its menu, unless its sender has forbidden that.",
  ),
  topic(
    "frequencies",
    "frequency 7, frequencies 7, hashtag 7, trending 6",
    "Words that begin with # are tags of public posts, and Search in Zidure finds what was posted under them. To sort your own chats by topic, put them into circles: right-click a chat and choose “Add to circle”.",
  ),
  topic(
    "communities",
    "community 7, communities 7, varo 8, channel 4",
    "A community has a name with three colons, and is open to anybody or for its members alone. Find one with Search in Zidure or by an invite code, or start your own under “My Communities”, in the menu of your profile there. For up to 64 people who are to write to each other in private, make a group: “New chat”, then “Create ::New group”.",
  ),
  topic(
    "velm_echoes",
    "coin 7, wallet 7, tip somebody 7, buy 4, shop 5",
    "Velm pay for communities in Zidure, and lie in the Wallet, in the menu of your profile there. They can’t be bought in this build: they come as codes from whoever runs your relay. The Shop is empty so far. A payment request in a chat only passes the details on, and the payment itself happens in your own payment app.",
  ),
  topic(
    "echo_pictures",
    "post a picture 8, public picture 8, post a photo 8, post a clip 8",
    "In Zidure, “New post” takes pictures, a clip or a voice note, which anybody can see then. Every picture that you send in a chat goes, sealed, to the people of that one chat, and to nobody else.",
  ),
  topic(
    "business_portal",
    "business 6, portal 6, admin console 8, enterprise 6",
    "Your relay has two pages for a browser. On one, admins run their organisation; the way there is under Settings → Account → Organisation. On the other, verified businesses book what they advertise in Zidure, under “Zidure Ads” in the menu of their profile. Neither page can read anybody’s messages.",
  ),
  topic(
    "verified_badge",
    "badge 6, blue check 8, verified badge 9, get verified 8",
    "In Zidure, “Get verified” in the menu of your profile asks whoever runs your relay for a badge, which can’t be bought. In your chats, the mark beside :Velmura means that its key is built into the program. Beside any other name it means that you yourself have marked that person as verified, after comparing safety numbers.",
  ),
  topic(
    "echo_mentions",
    "mention in a post 9, tagged in a post 9, public mention 9",
    "In a public post, @ and a handle names somebody, who is told of it. In a chat you can mention somebody by typing a colon and the beginning of their :Handle.",
  ),
];
