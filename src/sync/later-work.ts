export { reportOnceAttended } from './activity/viewed-turn-reports'
export { wordNotice } from './events/notice-words'
