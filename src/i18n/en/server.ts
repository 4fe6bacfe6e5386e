export { serverTexts as server } from '../../contract/server-texts'
