export { GUIDE_ENTRY, GUIDE_ID, type GuideDocument, ProductionGuide, type ProductionGuideBundle } from './production-guide'
