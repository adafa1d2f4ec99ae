import { topic } from "../guide.ts";

/** Ways back into the account, and the finer points of features. */
export const details = [
  topic(
    "save_phrase",
    "where to keep my 9, store my words 9, write down 7, save my phrase 9, save my words 9, keep my words 9, keep my 12 10, keep my twelve 10, keep my recovery 10, store my 12 10, store my twelve 10, store my recovery 10, save my 12 10, save my recovery 10",
    "Write the twelve words on paper, in their order, and keep that where you keep your passport. Don’t photograph them, mail them or type them into a website. Nobody who is honest will ever ask you for them, not even :Velmura.",
  ),
  topic(
    "ways_back",
    "lost my words 9, lost my phrase 9, forgot my words 9, forgot my phrase 9, lost my recovery phrase 10, locked out 8, lost my 12 10, lost my twelve 10, lost my recovery 10, lost my seed 10, forgot my 12 10, forgot my twelve 10, forgot my recovery 10, forgot my seed 10, lose my 12 10, lose my twelve 10, lose my words 9, lose my recovery 10",
    "As long as one of your devices keeps them, you can read the words there with your PIN, under Settings → Account → Recovery phrase. Otherwise you need a way back that you set up earlier: a passkey, a printed recovery code, pieces held by people you trust, or this computer’s key ring. Without any of them, nobody can restore the account.",
  ),
  topic(
    "recovery_code",
    "recovery code 9, recovery qr 9, printed code 8, code key 8",
    "“Recovery code” under Settings → Account makes a QR code to print, which holds your twelve words locked by seven other words. Keep the print and those seven words in different places: either alone is of no use.",
  ),
  topic(
    "trusted_contacts",
    "trusted contact 9, recovery piece 9, friends help me recover 9, social recovery 9",
    "“Trusted contacts” under Settings → Security splits a recovery key between people you choose. Enough of their pieces together bring your account back, and a single piece tells nothing. Choose people who wouldn’t act together against you.",
  ),
  topic(
    "passkey_recovery",
    "passkey 8, pass key 8, security key 7",
    "Under Settings → Security you can let a passkey bring you back. Your words are then kept at the relay, sealed under a secret that only that passkey gives. Any other page on this computer’s “localhost” could ask for it too, so confirm it only in Velmura. Some browsers keep a passkey on this computer only: Velmura tells you, and on another one you then need your words.",
  ),
  topic(
    "faceid_return",
    "face id 8, fingerprint 6, biometric 7, touch id 8, windows hello 9",
    "Where your computer has a fingerprint reader or face recognition that it lets Velmura use, Velmura can ask for that; the choices are under Settings → Security. Your fingerprint or face never reaches Velmura. Without one, the lock asks for your PIN.",
  ),
  topic(
    "uninstall",
    "uninstall 8, reinstall 8, remove the app 8, remove velmura 8, reinstalling 8, reinstalled 8, uninstalling 8, uninstalled 8",
    "Your chats lie in Velmura’s data folder, apart from the program, so removing the program leaves them. To leave nothing behind, first choose Settings → Account → Delete my identity on this device. Write down your twelve words before, if you ever want to come back.",
  ),
  topic(
    "phone_to_phone",
    "transfer 5, move my chats 9, transfer my chats 9, migrate 6",
    "On the new device, choose “I already use Velmura” and “Link to my other device”: it shows a code. Here, choose Settings → Account → Linked devices → Move to a new device, and scan it. Your chats follow by themselves, directly and sealed, while Velmura is open on both. Your twelve words you type there yourself. Then this device offers to be removed from your account. If you keep both, link the new one instead, and choose Settings → Back-Up & Storage → Send my chats to my new device.",
  ),
  topic(
    "device_sync",
    "sync 6, synchronise 6, synchronize 6, old messages on my other 9, history on another 9",
    "Each of your devices gets the messages that arrive after it has joined, and copies of those that you send. For what came before, choose Settings → Back-Up & Storage → Sync my devices: it gives each of two devices what the other has, and never brings back what one of them deleted.",
  ),
  topic(
    "what_we_see",
    "what can you see 8, what can the relay see 10, what do you know about me 10, what we know 8, ip address 7, relay see 10, server see 10, relay know 8",
    "The relay knows a random account ID, your public keys and devices, and when sealed envelopes came for you. It sees your network address while you are connected. It passes on delivery receipts, typing signals and who is online, but can’t read texts, files or names. The whole list is under Settings → About Velmura → Privacy policy.",
  ),
  topic(
    "nothing_to_hide",
    "nothing to hide 10, why privacy 8, why does privacy matter 9",
    "You close the door of a room without having anything to hide. What you tell a friend about health, money or family is for them, and some of it is their secret rather than yours. What nobody has collected can’t be leaked, sold or misread later.",
  ),
  topic(
    "findable_number",
    "findable 8, find me by my number 10, contacts find me 9, address book 8, phone contacts 8",
    "Under Settings → Privacy → People who have my number can find me you can make a number findable. The relay gets a blinded fingerprint, never the number, though whoever runs it could test numbers against that. “Find people I know”, behind “New chat” and “Add :Handle”, looks for the numbers of your address book in the same way. A hello arrives only when each of you has the other’s number. Nobody proves that a number is theirs.",
  ),
  topic(
    "find_me",
    "can people find me 9, can someone find me 9, search for people 9, find people 8, find a friend 8, directory 6, find my friend 8, find friend 8, find someone 8, find a user 8, search for someone 9, search for a user 9, t find me 8",
    "There is no directory, and nobody can look you up by your :Handle. Somebody can write to you only with your invite or your Account ID, from a group that you share, by a phone number that you have made findable, or through an @handle that takes message requests. A stranger’s first message waits until you accept it.",
  ),
  topic(
    "spam",
    "spam 7, scam 7, phishing 7, unwanted messages 8, spammer 7, scammer 7, about spam 8, fraud 6",
    "A stranger’s message waits as a request, and learns nothing of you until you accept it. Choose Delete or Block below it, or Report on their contact page. Anybody who asks for your twelve words or your PIN is a fraud, whatever they call themselves.",
  ),
  topic(
    "check_yourself",
    "how can i check 8, verify the encryption 9, prove it 7, self test 8",
    "You can compare safety numbers with a contact, run the self-test under Settings → Security → Post-quantum protection, and read what Velmura does under Settings → About Velmura → Diagnostics. If you run the relay yourself, you can also look at all that it keeps.",
  ),
  topic(
    "think_twice",
    "think twice 9, blurred 6, blur 5, sensitive 5, may contain abusive 9, explicit 5",
    "Velmura covers texts that may be abusive until you choose to see them, and asks before you send one. It does the same for photos and videos that look explicit. It errs at times, in both directions. All of it is judged on this device and reported to nobody. The switches are under Settings → Security.",
  ),
  topic(
    "hide_switcher",
    "app switcher 9, task switcher 9, alt tab 8, window preview 8",
    "Turn on “Hide in app switcher” under Settings → Security. Your chats are then covered while another window is in front, but not a running call. To keep them covered until you type your PIN, turn on “Require unlock” there, and click the padlock above your chats.",
  ),
  topic(
    "protect_default",
    "protect all chats 10, protect every chat 10, protection by default 9",
    "Settings → Security → Screenshot protection turns the request to block screenshots on for all your chats of two, and for new ones. A chat’s own menu can still differ. It has an effect only on devices that can block them, which computers can’t.",
  ),
  topic(
    "contact_page",
    "contact page 9, contact info 8, contact details 8, their profile 7, chat settings 7",
    "Click the name in a chat’s header. The page shows their picture, Veze and Account ID, and has all that can be set for the chat: name, timer, ringtone, background, circle, safety number, block and report.",
  ),
  topic(
    "mentions",
    "mention 6, tag someone 8, tag a person 8",
    "Type a colon and the first letters of somebody’s :Handle, and pick them from the list that appears. It offers the people who are in that chat, and their name then stands out in your message.",
  ),
  topic(
    "pings",
    "ping 9, reminder 6, remind me 8, remind myself 3, use ping 7, alarm 5",
    "Choose Ping in a message’s menu, give it a name and pick a time. Nobody else is told. Velmura then reminds you, and a click leads to its card under Pings in the Data tab. Nothing rings while Velmura is closed: what fell due is shown at the next start.",
  ),
  topic(
    "stars_view",
    "star 5, starred 6, favourite 6, favorite 6, unread chats 7, filter 4",
    "Right-click a chat and choose Star. The View menu above your chats then shows only starred chats, or only unread ones, groups or a circle. Nobody else learns whom you have starred.",
  ),
  topic(
    "message_info",
    "message info 9, when was it read 9, when was it delivered 9, message details 8",
    "“Message info” in a message’s menu tells when it was sent, delivered and read, and when it will disappear. For a photo or a video, the viewer’s info button shows its size and measures as well.",
  ),
  topic(
    "albums",
    "album 7, several photos 8, multiple photos 8, many photos 8",
    "Choose several photos or videos at once under Media, or drop them together, and they arrive as an album, up to ten in each, with one caption and one notification. In the viewer, the arrow keys page through them.",
  ),
  topic(
    "forward_many",
    "forward to several 10, forward to multiple 10, forward to many 10, broadcast 7",
    "Forward opens a list in which you can tick several chats, or a whole circle. Each gets a copy of its own, and none learns of the others. A forwarded message is marked as one, without its author’s name.",
  ),
  topic(
    "scroll_to",
    "scroll to 8, jump to a date 9, go to date 9, older messages 7",
    "“Scroll To” in a chat’s menu takes you to the messages of a day that you pick, however far back it lies. A click on a quote jumps to the message that it answers.",
  ),
  topic(
    "labels",
    "label 6, tag a message 9, categorise 6, categorize 6",
    "Messages have no labels. To keep some together, file them in a notebook with Reruv in their menu. To sort whole chats, use stars or circles, from a right click in the list.",
  ),
  topic(
    "share_into",
    "drag and drop 9, drop a file 8, share into 9, from another app 8, paste 4",
    "Drop or paste files into an open chat, or drop them on a chat in the list, to send them there. Dropped elsewhere, they wait in a sheet where you choose one or several chats for them. Once you close it, they are forgotten.",
  ),
  topic(
    "retention",
    "how long 5, retention 8, 30 days 8, kept on the server 9, expire 5, deleted from the server 9, deleted from the relay 9, stored on the server 9",
    "The relay keeps a sealed envelope until your devices have fetched it, and for 30 days at most. A sealed file can stay for up to a year after it was last fetched. On your own computer messages stay until you delete them, or until the chat’s timer runs out.",
  ),
  topic(
    "media_settings",
    "photo quality 9, full quality 9, mobile data 8, auto download 9, compress 6",
    "Settings → Experience → Media & Data decides whether photos go at full quality or scaled down, and whether files are downloaded by themselves on a metered connection. A photo sent under Docs always keeps its size.",
  ),
  topic(
    "group_manage",
    "admin 6, add members 9, remove a member 9, leave a group 9, leave group 9, kick 6, rename the group 9, from a group 6, from my group 6, from the group 6, leave the group 9, leave my group 9, leave this group 9, exit group 9, exit a group 9, delete a group 9, delete the group 9, delete group 9, group name 8, group photo 8, group picture 8, add a member 9, remove member 9, moderator 6, someone to a group 9, someone to my group 9, someone to the group 9, people to a group 9, people to my group 9, people to the group 9, friend to a group 9, add to group 9, add to a group 9",
    "Click the group’s name. Admins can rename it, change its photo and rules, add and remove members, make other admins, and end it for everyone. Anybody can leave. Whoever was removed can’t read what is written afterwards.",
  ),
  topic(
    "group_privacy",
    "are groups encrypted 10, group privacy 9, who can see the group 10, group members see 9",
    "Groups are encrypted end to end like any chat, and the relay keeps no list of them: name, members and rules live on the members’ devices. When you write, it sees which accounts the message is for. Members see each other’s :Handle and Account ID. A newcomer doesn’t get earlier messages.",
  ),
  topic(
    "call_privacy",
    "are calls encrypted 10, call privacy 9, calls private 9, see my ip 9, calls encrypted 10, call encrypted 10, calls secure 9",
    "Calls are encrypted end to end. They connect the two devices directly where they can, so the other person’s device learns your network address. Otherwise they pass through the relay, which can’t listen.",
  ),
  topic(
    "call_not_ringing",
    "not ringing 9, doesn t ring 9, didn t ring 9, does not ring 9, missing calls 8",
    "A call rings only while Velmura runs on that computer. Check under Settings → Notifications that your browser allows notifications. Behind the lock a call rings without a name, and you unlock to answer it.",
  ),
  topic(
    "call_controls",
    "mute my mic 9, turn off the camera 9, switch to video 9, minimise the call 9, minimize the call 9, headset 6, speaker 5, mute myself 9, in a call 4, during a call 5",
    "During a call you can turn the microphone and camera on and off, choose where the sound goes, and share your screen. Going from voice to video asks the other side first. Minimise the call to write in your chats meanwhile.",
  ),
  topic(
    "vidovars",
    "vidovar 9, schedule a call 10, plan a call 10, meeting 5",
    "A VidovAr is a planned call with invitations and reminders. Make one under Calls → VidovArs → +: give it a name and a time, and pick who. Everybody gets a card in their chat and a reminder while Velmura runs, and any of them can start the call from two minutes before.",
  ),
  topic(
    "never_record",
    "never allow call recording 10, stop them recording 9, refuse recording 9, block recording 9",
    "Under Settings → Privacy, “Never allow call recording” declines every request to record you, and tells the other side at once. It binds their Velmura, and can’t stop another program or a second device.",
  ),
  topic(
    "group_call_how",
    "group call 9, conference call 9, call a group 9, add someone to a call 10",
    "The buttons above a group call all its members, and who comes late joins from the banner there. “Add” brings more people into any call. With a call server, which every relay can bring, a call holds 128 people; without one, 8 by voice or 4 with video.",
  ),
  topic(
    "delivery_health",
    "delivery health 10, background delivery 10, window is closed 8, messages arrive late 9, t receive messages 9, not receiving 8, not getting messages 9, t get messages 9, messages are late 9, delayed 6",
    "The card at the top of Settings → Notifications shows what could keep a message from reaching you. With background delivery allowed, Velmura goes on after its window is closed, and tells you when something is waiting.",
  ),
  topic(
    "battery_saver",
    "battery saver 9, power saving 9, low power 8",
    "Settings → Experience → Battery & performance → Battery saver stops what only decorates, such as the moving glow. Messages and calls arrive as quickly as ever, so you lose nothing by leaving it on.",
  ),
  topic(
    "support_ticket",
    "support 5, ticket 7, contact support 9, talk to a person 9, customer service 8, contact you 8, reach you 7, a human 7, real person 8, email you 8, complaint 6, helpdesk 7",
    "File a ticket under Settings → About Velmura → Contact support. It goes to your relay’s support board, where whoever runs the relay reads it, without your name. Save the code that you get: the replies stand under it on the support page, which the same screen links to.",
  ),
  topic(
    "reviews",
    "review 6, rate the app 9, rating 6, feedback 5",
    "Settings → About Velmura → Reviews & feedback takes stars and a few words. They go to your relay’s support board, and are kept there without your account or :Handle.",
  ),
  topic(
    "ideas",
    "idea 6, suggestion 7, suggest 6, feature request 10",
    "Ideas are welcome. Write yours as a ticket under Settings → About Velmura → Contact support, and say what you were trying to do. What you write in this chat stays on your device, so nobody would read it here.",
  ),
  topic(
    "security_report",
    "vulnerability 9, security bug 10, security issue 9, responsible disclosure 10, exploit 7",
    "Please don’t describe a weakness where others can read it. File a ticket under Settings → About Velmura → Contact support that only says that you have found one, and how you can be reached in private. It goes to whoever runs your relay, who may not be one of Velmura’s makers.",
  ),
  topic(
    "doridezede",
    "doridezede 10, animated reaction 9, animated face 9, face card 9",
    "DorideZede reactions are animated faces that are drawn on the reader’s own device. Choose one with Stickers, below the message field. They come in packs, which you get there as well. Somebody’s own face is shown in theirs, while you can’t send one with yours from here.",
  ),
  topic(
    "my_packs",
    "my packs 9, add ons 9, addons 8, reaction pack 9",
    "Packs of reactions, stickers and languages are under Settings → Experience → Appearance → Add-ons. Velmura takes only those that its publisher has signed.",
  ),
  topic(
    "custom_themes",
    "custom theme 9, wallpaper 7, chat background 8, bubble colour 9, bubble color 9, colours 5, colors 5, background 5, change the colour 8, change the color 8",
    "Settings → Experience → Appearance → Custom Themes colours bubbles, backgrounds and buttons, and sets a wallpaper, on this device only. “Chat background” on a contact’s page sets a picture that both of you see.",
  ),
];
