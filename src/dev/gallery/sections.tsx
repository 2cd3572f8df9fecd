import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from '#app/ui/controls/accordion.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { LONG_TITLE, Specimen, SpecimenPage } from './specimen.tsx'

const sections = { Literata: 'A quick brown fox.', 'Young Serif': LONG_TITLE, 'No words': '' }

export const Sections = () => (
  <SpecimenPage>
    <Specimen name="one open at a time" wide>
      <Accordion>
        {Object.entries(sections).map(([name, text]) => (
          <AccordionItem key={name} value={name}>
            <AccordionTrigger>
              <Text>{name}</Text>
            </AccordionTrigger>
            <AccordionContent>
              <Text>{text}</Text>
            </AccordionContent>
          </AccordionItem>
        ))}
      </Accordion>
    </Specimen>
  </SpecimenPage>
)
