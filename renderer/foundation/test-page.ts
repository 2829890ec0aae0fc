// Components are tested as they look in the program.
import '../page.css'
import '../all-texts'
