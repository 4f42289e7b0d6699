/** The board has no chats, so a task that the client opens leads to the page that has them. */

sample.onTaskOpened(sid => location.assign(sid ? `/chat?sid=${sid}` : '/chat?new'))
